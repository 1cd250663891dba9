/**
 * The settings with which this page signs in to S3. They come from the chosen bucket, or else from
 * the installation.
 */
import { getScope } from "../../coreweb/qiv_webutil.js";
import { qiv_keystore } from "../qiv_keystore.js";
import type { BucketInfo } from "./bucketrecords.js";

export const RegionName = "us-east-1";

const settings: BucketInfo = {
  bucketName: "",
  identityPoolId: "",
  userPoolId: qiv_keystore.S3UserPoolId,
  appClientId: qiv_keystore.S3AppClientId,
  appWebDomain: qiv_keystore.S3AppWebDomain,
};

/** The page to which the sign-in returns. Its address must be registered in the user pool. */
export const signInPage = `${getScope()}qivwebaws.html`;

/** The parameters for the hosted sign-in page. */
export const authParams = {
  TokenScopesArray: ["email", "openid"],
  RedirectUriSignIn: signInPage,
  RedirectUriSignOut: signInPage,
  IdentityProvider: "COGNITO",
  ClientId: "",
  UserPoolId: "",
  AppWebDomain: "",
};
export type CognitoParams = typeof authParams;

export const BucketName = () => settings.bucketName;
export const IdentityPoolId = () => settings.identityPoolId;
export const UserPoolId = () => settings.userPoolId;
export const ClientId = () => settings.appClientId;
export const AppWebDomain = () => settings.appWebDomain;

export function updateBucketInfo(record: Partial<BucketInfo>): void {
  Object.assign(settings, record);
}

export function getCurrentCognitoParams(): CognitoParams {
  return Object.assign(authParams, {
    ClientId: ClientId(),
    UserPoolId: UserPoolId(),
    AppWebDomain: AppWebDomain(),
  });
}

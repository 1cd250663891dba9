/*
 * Starts the sign-in page of the S3 code on load.
 */
import { startSignInPage } from "../cloud/s3/signinpage.js";

startSignInPage();

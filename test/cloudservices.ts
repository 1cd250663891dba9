/**
 * Stands in for the services of cloud providers: buckets of S3, the sign-in to them, and the
 * scripts of cloud drives. A browser that is started with `switches` finds it under their
 * addresses.
 */
import { createServer, type Server } from "node:https";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { generate } from "selfsigned";

/**
 * The running server looks at objects, listingSize and answers anew for each request, so a test
 * can change them at any time between requests.
 */
export interface CloudServices {
  /** Switches for a browser that uses these services in place of the real ones. */
  switches: string[];
  /** The objects of every bucket, by their keys. */
  objects: Map<string, Buffer>;
  /** Number of keys in one answer to a listing. The others follow in further answers. */
  listingSize: number;
  /** Other answers of the providers, by the ends of the paths. */
  answers: Record<string, (request: IncomingMessage, body: Buffer) => CloudAnswer>;
  /** Every request, as method and address. */
  requests: string[];
  stop(): Promise<void>;
}

/**
 * Without a status the answer is 200, and without a body it is empty. The headers are added to
 * those that every answer gets for access from other origins.
 */
export interface CloudAnswer {
  status?: number;
  headers?: Record<string, string>;
  body?: string | Buffer;
}

/**
 * answerIdentity hands this key out, and answerBucket looks for it in later requests, which ties
 * the sign-in to the buckets.
 */
const accessKey = "STANDINACCESSKEY";

/** Sends the browser back with a token, as if the user had typed a name and a password. */
function signInPage(address: URL): string {
  // The tokens follow the "#", so they reach the script of the page but no server. The id_token
  // "user" is the one that answerIdentity accepts.
  const back = `${address.searchParams.get("redirect_uri")}#access_token=a&id_token=user&type=b`;
  return `<!doctype html><a href="${back}">Sign in</a>`;
}

/**
 * Handles both steps of the sign-in: a target that ends in ".GetId" gets just the identity, and
 * another target gets credentials as well.
 */
function answerIdentity(target: string, body: string): [status: number, answer: object] {
  const { Logins = {} } = JSON.parse(body);
  // Only the first login counts. The empty defaults leave issuer and token undefined when there is
  // none, which leads to the refusal below instead of an exception.
  const [[issuer, token] = []] = Object.entries(Logins);
  if (issuer !== "cognito-idp.us-east-1.amazonaws.com/us-east-1_pool" || token !== "user") {
    return [400, { __type: "NotAuthorizedException", message: "Invalid login token." }];
  }
  const IdentityId = "us-east-1:identity";
  if (target.endsWith(".GetId")) return [200, { IdentityId }];
  // The time is in seconds, not milliseconds, and lies one hour ahead.
  const Expiration = Date.now() / 1000 + 3600;
  const Credentials = { AccessKeyId: accessKey, SecretKey: "s", SessionToken: "t", Expiration };
  return [200, { IdentityId, Credentials }];
}

/**
 * The ampersand must come first. Otherwise "<" would become "&lt;" and then "&amp;lt;".
 */
const escapeXml = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

/** One answer to a listing, with the objects and the folders in a folder. */
function listFolder({ objects, listingSize }: CloudServices, query: URLSearchParams): string {
  const prefix = query.get("prefix") ?? "";
  const entries = new Set<string>();
  // Sorting keeps the order equal from one answer to the next, which the continuation tokens rely
  // on.
  for (const key of [...objects.keys()].sort()) {
    if (!key.startsWith(prefix)) continue;
    const end = key.indexOf("/", prefix.length);
    // A key with a further slash is cut to its folder, and the set keeps each folder once. With
    // the prefix "a/", the keys "a/b/1", "a/b/2" and "a/c" give "a/b/" and "a/c".
    entries.add(end < 0 ? key : key.slice(0, end + 1));
  }
  const start = Number(query.get("continuation-token") ?? 0);
  const shown = [...entries].slice(start, start + listingSize).map((key) => {
    // An object whose key equals the prefix stands for the opened folder itself, so it is listed
    // as an object.
    const isFolder = key.endsWith("/") && key !== prefix;
    if (isFolder) return `<CommonPrefixes><Prefix>${escapeXml(key)}</Prefix></CommonPrefixes>`;
    const size = objects.get(key)!.length;
    return `<Contents><Key>${escapeXml(key)}</Key><Size>${size}</Size></Contents>`;
  });
  // The token is the position of the next entry. Five entries with a listingSize of 2 give the
  // tokens 2 and 4, and the third answer has none.
  const next = start + listingSize;
  const more = next < entries.size ? `<NextContinuationToken>${next}</NextContinuationToken>` : "";
  return `<ListBucketResult>${shown.join("")}${more}</ListBucketResult>`;
}

export async function startCloudServices(): Promise<CloudServices> {
  const { private: key, cert } = await generate([{ name: "commonName", value: "stand-in" }]);

  // The order of the checks matters: the access key comes first, then the query tells listings and
  // deletions, and only then does the method count. What remains is a read. The host isn't
  // considered, so all buckets share the same objects.
  function answerBucket(request: IncomingMessage, address: URL, body: Buffer): [number, unknown] {
    const { objects } = services;
    const name = decodeURIComponent(address.pathname.slice(1));
    if (!request.headers.authorization?.includes(accessKey)) {
      return [403, "<Error><Code>AccessDenied</Code><Message>Access Denied</Message></Error>"];
    }
    if (address.searchParams.has("list-type")) {
      return [200, listFolder(services, address.searchParams)];
    }
    if (address.searchParams.has("delete")) {
      for (const [, found] of body.toString().matchAll(/<Key>(.*?)<\/Key>/g)) objects.delete(found);
      return [200, "<DeleteResult></DeleteResult>"];
    }
    if (request.method === "PUT") {
      objects.set(name, body);
      return [200, ""];
    }
    const missing = "<Error><Code>NoSuchKey</Code><Message>There is no such key.</Message></Error>";
    return objects.has(name) ? [200, objects.get(name)] : [404, missing];
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const address = new URL(request.url!, `https://${request.headers.host}`);
    const pieces: Buffer[] = [];
    for await (const piece of request) pieces.push(piece as Buffer);
    const body = Buffer.concat(pieces);
    services.requests.push(`${request.method} ${address}`);
    response.setHeader("Access-Control-Allow-Origin", "*");
    response.setHeader("Access-Control-Expose-Headers", "Range");
    response.setHeader("Access-Control-Allow-Methods", "GET, PUT, POST, DELETE");
    // The wanted headers are repeated by name, because "*" doesn't cover Authorization in
    // browsers.
    const wanted = request.headers["access-control-request-headers"];
    response.setHeader("Access-Control-Allow-Headers", wanted ?? "*");
    // A preflight request carries no authorization, so it has to be answered before the bucket
    // would refuse it.
    if (request.method === "OPTIONS") return void response.end();

    // Answers set by a test come before the built-in ones and can replace them. If several ends
    // match, the one added first is used.
    const end = Object.keys(services.answers).find((path) => address.pathname.endsWith(path));
    if (end) {
      const answer = services.answers[end](request, body);
      response.writeHead(answer.status ?? 200, answer.headers);
      response.end(answer.body);
    } else if (address.pathname === "/oauth2/authorize") {
      response.setHeader("Content-Type", "text/html");
      response.end(signInPage(address));
    } else if (address.hostname.startsWith("cognito-identity.")) {
      const target = String(request.headers["x-amz-target"]);
      const [status, answer] = answerIdentity(target, body.toString());
      response.writeHead(status, { "Content-Type": "application/x-amz-json-1.1" });
      response.end(JSON.stringify(answer));
    } else {
      const [status, answer] = answerBucket(request, address, body);
      response.writeHead(status);
      response.end(answer);
    }
  }

  const server: Server = createServer({ key, cert }, (request, response) => {
    void handle(request, response);
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens. The
  // rules below need it.
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  const { port } = server.address() as AddressInfo;
  const hosts = [
    ...["*.amazonaws.com", "*.amazoncognito.com", "*.dropbox.com", "*.dropboxusercontent.com"],
    ...["apis.google.com", "www.googleapis.com", "js.live.net"],
  ];
  // The browser still believes that it talks to the real hosts, whose names the certificate
  // doesn't bear. That is why certificate errors are ignored too.
  const rules = hosts.map((host) => `MAP ${host} 127.0.0.1:${port}`);
  const services: CloudServices = {
    switches: [`--host-resolver-rules=${rules.join(",")}`, "--ignore-certificate-errors"],
    objects: new Map(),
    listingSize: 1000,
    answers: {},
    requests: [],
    async stop() {
      // Closing the server waits for open connections, and browsers like to keep theirs, so they
      // are cut first.
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
  return services;
}

/**
 * The caching worker of the web edition. It answers every request of its pages, from the network
 * or, without one, from a complete copy of a build that the user may keep. Each build has a cache
 * of its own, so that an update never mixes two of them.
 */
import { reasonText } from "../../core/reasontext.js";
import { getTime } from "../../core/qiv_util.js";
import type { BuildRecord } from "../../wasm/qivdate.js";
import { getCachedVersion, getCacheState, storeState } from "./storedstate.js";
import {
  listFile,
  recordFile,
  workerTexts,
  type OfflineList,
  type WorkerCommand,
  type WorkerEvent,
} from "./workertexts.js";

/** The part of the worker's global scope that is used here. The types for pages don't have it. */
interface WorkerScope {
  location: Location;
  clients: {
    matchAll(options?: {
      includeUncontrolled?: boolean;
    }): Promise<{ postMessage(text: string, transfer: Transferable[]): void }[]>;
    claim(): Promise<void>;
  };
  skipWaiting(): Promise<void>;
  addEventListener(type: "install" | "activate", listener: (event: LongEvent) => void): void;
  addEventListener(type: "message", listener: (event: LongEvent & { data: unknown }) => void): void;
  addEventListener(type: "fetch", listener: (event: RequestEvent) => void): void;
}

interface LongEvent {
  waitUntil(work: Promise<unknown>): void;
}

interface RequestEvent extends LongEvent {
  request: Request;
  respondWith(answer: Promise<Response>): void;
}

const scope = globalThis as unknown as WorkerScope;
const folder = new URL("./", scope.location.href).href;
const mainPage = `${folder}index.html`;
const aliases = [folder, `${folder}#`, `${mainPage}#`];
const cachePrefix = "qivweb";

/**
 * Milliseconds after which a silent server counts as unreachable. Behind a private network that is
 * down, requests are accepted and never answered.
 */
const longestSilence = 4000;

/** The update that is running, which can be stopped. */
let update: { stopper: AbortController; end: Promise<void> } | null = null;
let isOffline = false;
let debug = false;

function log(...values: unknown[]): void {
  console.log(`qivweb-sw: ${getTime()}.`, ...values);
}

/** Tells all open pages of an event. If they answer, the log shows it. */
async function tell(event: WorkerEvent, details = ""): Promise<void> {
  for (const page of await scope.clients.matchAll()) {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => log("Received Message:", data);
    page.postMessage(workerTexts[event] + details, [port2]);
  }
}

/** The address of a file with the time added, so that the server answers and not a cache. */
const fresh = (name: string) => `${new URL(name, folder).href}?t=${Date.now()}`;

const cacheOf = ({ absolutetime }: BuildRecord) => `${cachePrefix}-${absolutetime}`;

async function ownCaches(): Promise<string[]> {
  return (await caches.keys()).filter((name) => name.startsWith(cachePrefix));
}

/** Removes the copies of older builds, unless pages are still open, which may need them. */
async function removeOldCopies(): Promise<void> {
  const open = await scope.clients.matchAll({ includeUncontrolled: true });
  if (open.length > 0 || update) return;
  const current = cacheOf(await getCachedVersion());
  for (const name of await ownCaches()) if (name !== current) await caches.delete(name);
}

/**
 * Loads a file. Many hosts redirect a page to a shorter name, and browsers refuse a redirected
 * answer when they open a page. So the answer is copied, which removes that mark.
 */
async function load(address: string, signal?: AbortSignal): Promise<Response> {
  const answer = await fetch(address, { signal });
  return answer.redirected ? new Response(answer.body, answer) : answer;
}

// Going online and offline

async function goOffline(hasnetwork = true): Promise<void> {
  if ((await getCacheState()) === "full") {
    isOffline = true;
    await storeState({ mode: "offline" });
    await tell(hasnetwork ? "offline" : "cutOff");
  } else if (hasnetwork) {
    await goOnline("nothingStored");
  }
}

async function goOnline(event: "online" | "nothingStored" = "online"): Promise<void> {
  try {
    await answerInTime((signal) => fetch(fresh(recordFile), { signal }));
  } catch {
    log("Failed to connect to network staying offline if possible");
    return goOffline(false);
  }
  isOffline = false;
  await storeState({ mode: "online" });
  await tell(event);
}

// The copy

async function cleanCache(): Promise<void> {
  log("Cleaning cache");
  update?.stopper.abort();
  await update?.end;
  isOffline = false;
  await storeState({ cache: "empty", cachedate: {}, mode: "online" });
  for (const name of await ownCaches()) await caches.delete(name);
  await tell("cleaned");
  await goOnline();
}

async function readFresh<Content>(name: string, signal: AbortSignal): Promise<Content> {
  const answer = await fetch(fresh(name), { signal });
  if (!answer.ok) throw new Error(`${name}: ${answer.status}`);
  return (await answer.json()) as Content;
}

/** Stores the build that the server has now. It replaces the old copy only when it is complete. */
async function populateCache(signal: AbortSignal): Promise<void> {
  const build = await readFresh<BuildRecord>(recordFile, signal);
  const { internal, external } = await readFresh<OfflineList>(listFile, signal);
  const files = [...internal, ...external];
  log(`Beginning to  install (cache) ${files.length} files.`);
  const cache = await caches.open(cacheOf(build));
  let count = 0;
  const store = async (file: string) => {
    const answer = await load(fresh(file), signal);
    if (!answer.ok) throw new Error(`${file}: ${answer.status}`);
    await cache.put(new URL(file, folder).href, answer);
    signal.throwIfAborted();
    count += 1;
    await tell("stored", `${count}/${files.length}`);
  };
  try {
    await Promise.all(files.map(store));
    const served = await readFresh<BuildRecord>(recordFile, signal);
    if (served.absolutetime !== build.absolutetime) throw new Error("A new build came meanwhile");
    if (!(await caches.has(cacheOf(build)))) throw new Error("The copy was removed meanwhile");
  } catch (error) {
    const current = cacheOf(await getCachedVersion());
    if (current !== cacheOf(build)) await caches.delete(cacheOf(build));
    throw error;
  }
  await storeState({ cachedate: build, cache: "full" });
  log("Installation (caching) successful");
}

async function updateCache(): Promise<void> {
  if (update) return log("Already updating cache");
  const stopper = new AbortController();
  const end = populateCache(stopper.signal).then(
    () => tell("complete"),
    (error: unknown) => {
      log("The copy was not completed:", reasonText(error));
      // `cleanCache` stopped the update, and tells the pages itself.
      if (stopper.signal.aborted) return;
      stopper.abort();
      return tell("incomplete");
    },
  );
  update = { stopper, end };
  await end.finally(() => (update = null));
}

// Commands

function readCommand(data: unknown): Partial<WorkerCommand> {
  try {
    return (JSON.parse(String(data)) as Partial<WorkerCommand> | null) ?? {};
  } catch (error) {
    log("Bad Message", error, "received", data);
    return {};
  }
}

async function obey({ name = "" as never, data }: Partial<WorkerCommand>): Promise<void> {
  if (debug) log("Received ", name, ":", data);
  if (name.includes("updateCache")) return updateCache();
  if (name === "clearCache") return cleanCache();
  if (name === "goOnline") return goOnline();
  if (name === "goOffline") return goOffline();
  if (name === "debugon" || name === "debugoff") {
    debug = name === "debugon";
    log("++++ setting debug to", debug ? "on" : "off");
  }
}

// Requests

/**
 * Whether an address is that of a built file. Its name contains a digest, so its content never
 * changes.
 */
const isBuiltFile = (address: string) =>
  address.startsWith(`${folder}assets/`) && /-[\w-]{8}\.\w+$/.test(address.split("?")[0]);

async function findCopy(address: string): Promise<Response | undefined> {
  const options = { ignoreSearch: true };
  const cacheName = cacheOf(await getCachedVersion());
  const answer = await caches.match(address, { ...options, cacheName });
  return answer ?? (isBuiltFile(address) ? caches.match(address, options) : undefined);
}

/** A page that tells people about the missing network. Its status tells programs that it failed. */
function makeFallback(address: string): Response {
  const escaped = address.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
  const text = `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="color-scheme" content="dark" />
    <title>Qivara Error Page</title>
  </head>
  <body>
    <h1>Network Error</h1>
    <p>Either there is no connection to the Qivara Web Application, or this url=${escaped} does not exist.</p>
    <p>You can try return to the <a href="${mainPage}">main page</a>.</p>
  </body>
</html>`;
  return new Response(text, { status: 503, headers: { "Content-Type": "text/html" } });
}

/** Whether a gateway answers, because it can't reach the server behind it. */
const isFromGateway = ({ status }: Response) => status >= 502 && status <= 504;

/**
 * Fails when no answer comes in time, or only one from a gateway, just as if there were no network.
 */
async function answerInTime(ask: (signal: AbortSignal) => Promise<Response>): Promise<Response> {
  const stopper = new AbortController();
  const timer = setTimeout(() => stopper.abort(), longestSilence);
  try {
    const answer = await ask(stopper.signal);
    if (isFromGateway(answer)) throw new Error(`The server answers ${answer.status}`);
    return answer;
  } finally {
    clearTimeout(timer);
  }
}

async function answer(request: Request): Promise<Response> {
  const isMain = aliases.includes(request.url);
  const address = isMain ? mainPage : request.url;
  const ask = (signal?: AbortSignal) =>
    isMain ? load(mainPage, signal) : fetch(request, { signal });
  const isRecord = address.includes(recordFile);
  const copy = await findCopy(address);
  // Pages that were open before an update still ask for parts that the server no longer has.
  if (copy && isBuiltFile(address)) return copy;
  if (!isOffline || isRecord) {
    try {
      return await (copy ? answerInTime(ask) : ask());
    } catch (error) {
      if (request.signal.aborted) throw error;
      if (debug) log("No network for", address, reasonText(error));
    }
  }
  if (copy) {
    if (!isOffline) {
      log("Going offline");
      await goOffline(false);
    }
    return copy;
  }
  if (isOffline) {
    try {
      return await ask();
    } catch {
      if (debug) log("Neither copy nor network for", address);
    }
  }
  return makeFallback(address);
}

/** Starts in online mode. Browsers stop a worker that has nothing to do, so this runs often. */
async function start(): Promise<void> {
  try {
    const cache = await getCacheState();
    log(`Qivara Web Service Worker starting path=${folder}, cache=${cache}`);
    await storeState({ cache, mode: "online" });
  } catch (error) {
    log("The store of the pages can't be used:", reasonText(error));
  }
}

/**
 * Settles when the worker has started. Commands wait for this, as a command may be what starts the
 * worker.
 */
const started = start();
scope.addEventListener("install", (event) => event.waitUntil(scope.skipWaiting()));
scope.addEventListener("activate", (event) => event.waitUntil(scope.clients.claim()));
scope.addEventListener("message", (event) =>
  event.waitUntil(started.then(() => obey(readCommand(event.data)))),
);
scope.addEventListener("fetch", (event) => {
  const { request } = event;
  // The copy can only answer requests that read files of this site.
  if (!request.url.startsWith(folder) || request.method !== "GET") return;
  if (request.mode === "navigate") event.waitUntil(removeOldCopies());
  event.respondWith(answer(request));
});

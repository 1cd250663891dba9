/*
 * Runs the built pages from a small local server whose network can be made to fail, and checks how
 * the launcher opens applications, follows links and works offline. The tests steer the server
 * through the shared variable for the network, which its request handler reads anew for each
 * request, so a change takes effect at once. They also edit the served folder to imitate a newer
 * build. Each test uses a browser context of its own, so stored copies do not pass from one to the
 * next, but the folder and the network setting do.
 */
import fs from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildSettings } from "../src/core/buildsettings.js";
import { alertOf, dropFiles } from "./applications.js";
import { copyPages, expectErrors, launchBrowser, openPage } from "./browser.js";
import { choose } from "./gallery.js";

/**
 * Browsers refuse module scripts and style sheets that come with a wrong type, so these endings
 * need their exact ones.
 */
const types: Record<string, string> = {
  ".css": "text/css",
  ".html": "text/html",
  ".js": "text/javascript",
  ".json": "application/json",
  ".wasm": "application/wasm",
};

/**
 * A copy of the pages, because the tests below rename and rewrite files in it.
 */
let folder: string;
let server: Server;
let browser: Browser;
let origin: string;
/**
 * What happens to requests: "gone" is a network that is lost, as in a tunnel, "silent" a private
 * network that is down, and "away" a server behind a gateway that still answers.
 */
let network: "fine" | "gone" | "silent" | "away" = "fine";
beforeAll(async () => {
  folder = copyPages();
  server = createServer(async (request, response) => {
    // Closing the socket without an answer makes the browser's request fail right away.
    if (network === "gone") return request.destroy();
    // A held request is not lost: it looks every 50 ms and gets its answer as soon as the network
    // has changed.
    while (network === "silent") await new Promise((done) => setTimeout(done, 50));
    if (network === "away") return response.writeHead(503).end("Try again later");
    // A request carries just a path, and the URL class needs some base to parse it.
    const { pathname } = new URL(request.url!, "http://x");
    // Many hosts redirect the name of a page to a shorter one.
    if (pathname === "/index.html") return response.writeHead(301, { Location: "/" }).end();
    // A path that ends with a slash leads to the index page of that folder. This also serves the
    // redirect above, which points to "/".
    const file = path.join(folder, decodeURIComponent(pathname).replace(/\/$/, "/index.html"));
    const found = fs.existsSync(file);
    response.writeHead(found ? 200 : 404, { "Content-Type": types[path.extname(file)] ?? "image" });
    response.end(found ? fs.readFileSync(file) : "");
  });
  // Port 0 lets the system pick a free one, which is read back for the origin.
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  browser = await launchBrowser();
});
afterAll(async () => {
  await browser.close();
  server.close();
  // Closing the server stops new connections but waits for the open ones, and browsers keep theirs
  // alive.
  server.closeAllConnections();
  fs.rmSync(folder, { recursive: true });
});

async function openLauncher(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  await page.goto(origin);
  await page.getByText("Welcome to Qivara Web").waitFor();
  return page;
}

/** Opens a viewer that shows the template. This must work without the server, too. */
async function openViewer(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  await page.goto(`${origin}viewer.html?image=images/MNI_T1_2mm_stripped_ras.nii.gz`);
  await page.waitForFunction(() => document.querySelector("qivweb-orthogonalviewer")?.getimage?.());
  return page;
}

test("the launcher opens applications, and the states that they have saved", async () => {
  // Both failures are provoked below, the first by an application that does not exist, the second
  // by the server that is "away".
  expectErrors(/404.*lostviewer/, /503.*dualviewer/);
  const context = await browser.newContext();
  const page = await openLauncher(context);
  const opened = context.waitForEvent("page");
  await choose(page, "Applications", "Overlay Viewer");
  expect(new URL((await opened).url()).pathname).toBe("/overlayviewer.html");
  expect(await page.getByText("Diff Spect Application").count()).toBe(0);

  const drop = (name: string, state: unknown) =>
    dropFiles(page, [{ name, buffer: Buffer.from(JSON.stringify(state)) }]);
  // These names would lead out of the folder, to another site or nowhere. JSON leaves out a
  // property that is undefined, so the last file has no app at all. The message must name the file
  // that was refused.
  for (const app of ["../viewer", "https://other.example/viewer", "", undefined]) {
    await drop(`${app}.state`, { app, params: {} });
    await alertOf(page, "danger")
      .filter({ hasText: `state file ${app}.state` })
      .waitFor();
  }
  // This name is well formed, so the launcher learns only from the server's 404 that there is no
  // such page.
  await drop("old.state", { app: "lostviewer", params: {} });
  await alertOf(page, "danger").filter({ hasText: "There is no lostviewer here." }).waitFor();
  // The earlier message has gone.
  expect(await page.getByRole("alert").count()).toBe(1);
  const state = { app: "dualviewer", params: {} };
  // A 503 says nothing about whether the page exists, so the message must differ from the one for
  // a missing page.
  network = "away";
  await drop("a&b.state", state);
  await alertOf(page, "danger").filter({ hasText: "deliver the page dualviewer now" }).waitFor();
  // While the server keeps silent the launcher shows that it is waiting. The same request then
  // goes through when the network is back, without a second drop.
  network = "silent";
  await drop("a&b.state", state);
  await alertOf(page, "info").filter({ hasText: "Opening a&b.state" }).waitFor();
  network = "fine";
  // The address carries just a key for the state. The viewer finds the state itself under that key
  // and names the file that it came from.
  await page.waitForURL(/dualviewer\.html\?restorestate=state-\d+$/);
  await alertOf(page, "info").filter({ hasText: "Loaded application state from a&b" }).waitFor();
  await context.close();
});

test("links to other sites appear when the build has their addresses", async () => {
  // Each setting gets an address that ends with its own name, so the page that opens tells which
  // setting a link has used.
  const filled = Object.fromEntries(
    Object.keys(buildSettings).map((name) => [name, `https://example.org/${name}`]),
  );
  // The policy that allows the player's host is made at build time, before this test changes the
  // settings.
  const context = await browser.newContext({ bypassCSP: true });
  await context.route("**/core/buildsettings.ts*", async (route) => {
    const script = await (await route.fetch()).text();
    // The assignment runs at the end of the module itself, so the modules that import the settings
    // already see the filled values.
    const body = `${script}\nObject.assign(buildSettings, ${JSON.stringify(filled)});`;
    await route.fulfill({ contentType: "text/javascript", body });
  });
  // Answers in place of the other site, so that the test needs no internet.
  await context.route("https://example.org/*", (route) =>
    route.fulfill({ contentType: "text/html", body: "Elsewhere" }),
  );
  // This page loads its modules one by one from the sources. The settings are therefore a request
  // of their own, which the route above can change.
  const page = await openPage(context, "sources/index.html");
  const addressOpenedBy = async (act: () => Promise<unknown>) => {
    const opened = context.waitForEvent("page");
    await act();
    const other = await opened;
    // A new page can still be blank when its event arrives, so its address is read only after it
    // has got there.
    await other.waitForURL("https://example.org/*");
    await other.close();
    return new URL(other.url()).pathname.slice(1);
  };
  for (const [menu, item, setting] of [
    ["Download", "Legacy Qivara Webpage", "earlierSoftware"],
    ["Documentation", "User Manual", "manual"],
    ["Documentation", "Overview Presentation", "presentation"],
    ["Documentation", "Qivara YouTube Channel", "videos"],
    ["Documentation", "Developer Documentation", "developerManual"],
  ]) {
    expect(await addressOpenedBy(() => choose(page, menu, item)), item).toBe(setting);
  }
  const legacy = page.getByRole("link", { name: "Legacy Qivara Webpage" });
  expect(await addressOpenedBy(() => legacy.click())).toBe("earlierSoftware");
  for (const [name, caption, setting] of [
    ["You Tube Channel", "1. The Qivara Web YouTube Channel", "videos"],
    ["Qivara Web Manual", "2. The Qivara Web Online Manual", "manual"],
  ]) {
    // The locator is looked up when it is used, so it can be made before the slide is active.
    // Waiting for it matters, because the button belongs to the slide that is shown.
    const slide = page.locator(".carousel-item.active", { hasText: caption });
    await page.getByRole("button", { name, exact: true }).first().click();
    await slide.waitFor();
    expect(await addressOpenedBy(() => slide.getByRole("button").click())).toBe(setting);
  }
  await choose(page, "Help", "Show Introductory Video");
  const player = page.frameLocator("iframe[title='Qivara Web Introductory Video']");
  await player.getByText("Elsewhere").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Close" }).last().click();
  // The video must go too, or it would keep playing.
  await page.locator("iframe").waitFor({ state: "detached" });
  await context.close();
});

test("a stored copy works without a network, and an update waits for the user", async () => {
  expectErrors(/503/);
  const context = await browser.newContext();
  const page = await openLauncher(context);
  // Other people's pages may rely on these texts of the worker.
  const texts = await page.evaluateHandle(() => {
    const texts: unknown[] = [];
    // Listening starts before the copy is requested, or the first of the worker's messages could
    // be missed.
    navigator.serviceWorker.addEventListener("message", ({ data }) => texts.push(data));
    return texts;
  });
  await choose(page, "Help", "Enable Offline Mode");
  await page.getByText("The application cache has been updated").waitFor();
  const [first, ...others] = await texts.jsonValue();
  // With three files there are three messages about downloads and a last one, "Cache Updated". The
  // three that follow the first message are then as many as the files.
  expect(first).toBe(`Updating Cache. Downloaded file 1/${others.length}`);
  expect(others.at(-1)).toBe("Cache Updated");
  // This page stays open through the whole update below and keeps running the old build.
  const viewer = await openViewer(context);
  // Fetches from inside the open viewer, so the request passes through the service worker as a
  // program's own would.
  const missing = (name: string) =>
    viewer.evaluate(async (name) => {
      const answer = await fetch(name);
      return [answer.status, await answer.text()] as const;
    }, name);

  // The stored copy has to serve the viewer in all three faults, also when requests neither fail
  // nor get an answer. "gone" comes last and is left in place, so that the launcher too must start
  // without a server.
  for (const fault of ["silent", "away", "gone"] as const) {
    network = fault;
    await (await openViewer(context)).close();
    await page.getByText("There is no network connection").waitFor();
    if (fault === "gone") break;
    network = "fine";
    await page.getByRole("button", { name: "Online" }).click();
    await expect
      .poll(() => page.getByRole("button", { name: "Online" }).getAttribute("aria-pressed"))
      .toBe("true");
    // The message is closed, or the next round would find the old one and not wait for its own.
    await page.getByRole("alert").getByRole("button").click();
  }
  await page.reload();
  await page.getByText("Running in offline mode").waitFor();
  // Programs must not mistake this page for their data.
  const [status, text] = await missing("images/<b>.nii.gz");
  expect([status, text.includes("Network Error"), text.includes("<b>")]).toEqual([
    503,
    true,
    false,
  ]);
  network = "fine";

  // A newer build, whose files have other names.
  const record = path.join(folder, "qivdate.json");
  const build = JSON.parse(fs.readFileSync(record, "utf8"));
  fs.writeFileSync(record, JSON.stringify({ ...build, absolutetime: build.absolutetime + 5000 }));
  const assets = fs.readdirSync(path.join(folder, "assets"));
  // The list of files still has the old name, so the server answers 404 for this file and the
  // update cannot be completed.
  const part = assets.find((name) => name.startsWith("webworkermain"))!;
  fs.renameSync(path.join(folder, "assets", part), path.join(folder, "assets/other-12345678.js"));
  const list = path.join(folder, "pwacache.json");
  const files = fs.readFileSync(list, "utf8");
  await page.reload();
  await choose(page, "Help", "About Application");
  const update = page.getByRole("button", { name: "Update" });
  await update.waitFor();
  // After two seconds the page looks for a newer build by itself.
  await page.waitForTimeout(3000);
  // The page's own look must not put up a second offer beside the first.
  expect(await update.count()).toBe(1);
  // At first a file of the update is missing, so the old copy stays.
  await update.click();
  await page.getByText("The copy that you have stays").waitFor();
  await choose(page, "Help", "About Application");
  await update.click();
  network = "gone";
  // The viewer opens with the server gone, which shows that the failed update has not damaged the
  // old copy.
  await (await openViewer(context)).close();
  network = "fine";

  // Now the list agrees with the folder again, and the same update succeeds.
  fs.writeFileSync(list, files.replace(part, "other-12345678.js"));
  await page.reload();
  await update.click();
  await page.getByText("The application cache has been updated").waitFor();
  // The page that is still open can load the files of its own build.
  expect((await missing(`assets/${part}`))[0]).toBe(200);

  // Browsers stop a worker that has nothing to do. When this command starts it again, the worker
  // must not mark the removed copy as complete.
  const tools = await context.newCDPSession(page);
  await tools.send("ServiceWorker.enable");
  await tools.send("ServiceWorker.stopAllWorkers");
  await choose(page, "Help", "Disable Offline Mode");
  await page.getByText("All offline capabilities have been removed").waitFor();
  await page.reload();
  // After the reload the menu must offer to store a copy again, as it does when there is none.
  await choose(page, "Help", "Enable Offline Mode");
  await context.close();
});

test("a copy that is removed while an update is on its way stays removed", async () => {
  const context = await browser.newContext();
  const page = await openLauncher(context);
  await choose(page, "Help", "Enable Offline Mode");
  await page.getByText("The application cache has been updated").waitFor();
  const record = path.join(folder, "qivdate.json");
  const build = JSON.parse(fs.readFileSync(record, "utf8"));
  // The time is raised from what the file holds now, so this build is also newer than the one that
  // the previous test may have left.
  fs.writeFileSync(record, JSON.stringify({ ...build, absolutetime: build.absolutetime + 5000 }));
  await page.reload();
  const update = page.getByRole("button", { name: "Update" });
  await update.waitFor();
  // The server's own handler was registered first and answers this request before the listener
  // runs. The update therefore gets one answer, and what it asks for next is held back.
  const isAsked = new Promise((done) => server.once("request", () => done((network = "silent"))));
  await update.click();
  // Without this wait the copy could be removed before the update has begun, and the test would
  // prove nothing.
  await isAsked;
  await choose(page, "Help", "Disable Offline Mode");
  await page.getByText("All offline capabilities have been removed").waitFor();
  // The held requests now finish, and their files must not bring the removed copy back.
  network = "fine";
  // By now all files would have been stored.
  await page.waitForTimeout(2000);
  // A finished update would have put its own message here.
  await page.getByText("All offline capabilities have been removed").waitFor();
  await choose(page, "Help", "Enable Offline Mode");
  await page.getByText("The application cache has been updated").waitFor();

  // The program also goes online when its copy is removed in offline mode.
  network = "gone";
  await page.reload();
  await page.getByText("Running in offline mode").waitFor();
  // Removing the copy must work although the server cannot be reached.
  await choose(page, "Help", "Disable Offline Mode");
  await page.getByText("All offline capabilities have been removed").waitFor();
  network = "fine";
  await choose(page, "Help", "Enable Offline Mode");
  await page.getByText("The application cache has been updated").waitFor();
  const online = page.getByRole("button", { name: "Online" });
  expect(await online.getAttribute("aria-pressed")).toBe("true");
  // With the network back and "Online" pressed, a reload must not fall back to offline mode.
  await page.reload();
  await page.getByText("Welcome to Qivara Web").waitFor();
  expect(await page.getByText("Running in offline mode").count()).toBe(0);
  await context.close();
});

import { join } from "node:path";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import { findChromium, root } from "./install.mjs";

/** Starts a Chromium that draws 3D scenes without a graphics card. */
export function launchChromium() {
  const args = ["--use-angle=swiftshader", "--enable-unsafe-swiftshader"];
  return chromium.launch({ executablePath: findChromium(), args });
}

/** Opens the pages in a Chromium, for scripts that take pictures of them. */
export async function openPages() {
  const server = await createServer({
    configFile: join(root, "vite.config.ts"),
    logLevel: "error",
    server: { port: 0, hmr: false },
  });
  await server.listen();
  const browser = await launchChromium();
  const close = async () => {
    await browser.close();
    await server.close();
  };
  return { address: server.resolvedUrls.local[0], browser, close };
}

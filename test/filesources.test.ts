import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser, openPage } from "./browser.js";
import { startFileServer, type FileServer } from "./fileserver.js";

const images = resolve(import.meta.dirname, "../src/images");
let browser: Browser;
let folder: string;
let server: FileServer;
beforeAll(async () => {
  browser = await launchBrowser();
  folder = mkdtempSync(join(tmpdir(), "files-"));
  mkdirSync(join(folder, "study"));
  copyFileSync(join(images, "MNI_T1_2mm_stripped_ras.nii.gz"), join(folder, "brain.nii.gz"));
  copyFileSync(join(images, "MNI_T1_2mm_stripped_ras.nii.gz"), join(folder, "study/map.nii.gz"));
  server = await startFileServer(folder, { password: "secret" });
});
afterAll(async () => {
  await browser.close();
  await server.stop();
  rmSync(folder, { recursive: true });
});

async function choose(page: Page, menu: string, item: string): Promise<void> {
  await page.locator(".navbar .dropdown-toggle").getByText(menu, { exact: true }).click();
  await page.getByRole("menuitem", { name: item, exact: true }).click();
}

async function setFileSource(page: Page, name: string): Promise<void> {
  await choose(page, "Help", "Set File Source");
  await page.getByLabel(name).check();
  await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
}

async function logIn(page: Page, password: string): Promise<void> {
  await page.getByLabel("Host:").fill(`localhost:${server.port}`);
  await page.getByLabel("Password:").fill(password);
  await page.keyboard.press("Enter");
}

test("images come from the file server and go there, also after it was away", async () => {
  const { page, errors } = await openPage(browser, "viewer.html");
  await page.getByRole("dialog").getByRole("button").first().click();
  await setFileSource(page, "Qivara Web File Server Helper");
  await choose(page, "File", "Load Image");
  await logIn(page, "wrong");
  await page.getByText("Please try again").waitFor();
  await logIn(page, "secret");
  const files = page.getByRole("option");
  await files.getByText("brain.nii.gz").dblclick();
  await page.getByText(/Image loaded from .*brain.nii.gz/).waitFor();

  await choose(page, "Overlay", "Load Overlay");
  await files.getByText("[study]").waitFor();
  // By the keys alone: into the folder, and its only file.
  await page.keyboard.press("Enter");
  await files.getByText("map.nii.gz").waitFor();
  await page.keyboard.press("Enter");
  await page.getByText(/Objectmap loaded from .*map.nii.gz/).waitFor();

  const { mtimeMs } = statSync(join(folder, "brain.nii.gz"));
  const save = async (name: string) => {
    await choose(page, "File", "Save Image");
    await page.getByLabel("File name").fill(name);
    await page.keyboard.press("Enter");
  };
  await save("brain");
  await page.getByText(/brain.nii.gz exists/).waitFor();
  await page.getByRole("button", { name: "Cancel", exact: true }).click();
  expect(statSync(join(folder, "brain.nii.gz")).mtimeMs).toBe(mtimeMs);
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await page.getByRole("button", { name: "OK", exact: true }).click();
  await expect.poll(() => statSync(join(folder, "brain.nii.gz")).mtimeMs).toBeGreaterThan(mtimeMs);

  await server.stop();
  await page.getByText(/Connection to fileserver .* closed/).waitFor();
  await choose(page, "File", "Load Image");
  await logIn(page, "secret");
  await page.getByText(/It may not exist/).waitFor();
  server = await startFileServer(folder, { password: "secret", port: server.port });
  await choose(page, "File", "Save Image");
  await logIn(page, "secret");
  await page.getByLabel("File name").fill("new");
  await page.keyboard.press("Enter");
  await expect.poll(() => readdirSync(folder)).toContain("new.nii.gz");
  expect(errors.filter((error) => !error.includes("WebSocket"))).toEqual([]);
});

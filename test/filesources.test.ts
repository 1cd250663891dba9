/*
 * Drives the viewer pages in a real browser and checks that images and studies can be read from
 * and written to a file server, an S3 bucket and cloud drives. One browser and one set of cloud
 * services serve the whole run, while each test gets its own temporary folder with a file server
 * on it. A test picks its source or gets at a drive module directly, works the menus and dialogs
 * as a user would, and compares what the page says with what reached the folder, the server or the
 * bucket. The tests change the shared cloud object, and nothing here puts it back between them.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { gunzipSync } from "node:zlib";
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import type * as Drive from "../src/cloud/drives/qivweb_drivemodule.js";
import type * as Dropbox from "../src/cloud/drives/qivweb_simpledropbox.js";
import type * as Genericio from "../src/core/qiv_genericio.js";
import { changePreferences, returningUser } from "./applications.js";
import { expectErrors, launchBrowser, moduleUrl, openPage, pageUrl } from "./browser.js";
import { startCloudServices, type CloudAnswer, type CloudServices } from "./cloudservices.js";
import { startFileServer, type FileServer } from "./fileserver.js";
import { choose } from "./gallery.js";
import { counting, writeStudy } from "./paravisionstudy.js";

const images = resolve(import.meta.dirname, "../src/images");
/**
 * The same bytes fill the image files in the folder and the objects in the bucket, and are also
 * the reference for comparisons, so no test may change this buffer in place.
 */
const brain = readFileSync(join(images, "MNI_T1_2mm_stripped_ras.nii.gz"));
let browser: Browser;
let folder: string;
let server: FileServer;
let cloud: CloudServices;
beforeAll(async () => {
  // The cloud services must run before the browser starts, because the browser is launched with
  // the switches they provide.
  cloud = await startCloudServices();
  browser = await launchBrowser(cloud.switches);
});
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "files-"));
  mkdirSync(join(folder, "study"));
  writeFileSync(join(folder, "brain.nii.gz"), brain);
  // This must stay the only file in the study folder: the first test opens the folder and picks
  // the file in it with the Enter key alone.
  writeFileSync(join(folder, "study/map.nii.gz"), brain);
  server = await startFileServer(folder, { password: "secret" });
});
afterEach(async () => {
  // This stops whatever server the variable holds at the end. A test that replaces the server must
  // therefore assign the new one to the same variable, and a test that starts an additional one
  // must stop it itself.
  await server.stop();
  rmSync(folder, { recursive: true });
});
afterAll(async () => {
  await browser.close();
  await cloud.stop();
});

/**
 * The name is matched against the labels in the dialog, such as "Dropbox (Load Only)". The dialog
 * is closed again, so callers can go straight on to the menu bar.
 */
async function setFileSource(page: Page, name: string): Promise<void> {
  await choose(page, "Help", "Set File Source");
  await page.getByLabel(name).check();
  await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
}

/**
 * Reads the port when called, so it also reaches a server that was started in the middle of a
 * test. It does not wait for an answer: each caller waits for the outcome it expects, be it a
 * refusal, a list of files or a failed connection.
 */
async function logIn(page: Page, password: string): Promise<void> {
  await page.getByLabel("Host:").fill(`localhost:${server.port}`);
  await page.getByLabel("Password:").fill(password);
  await page.keyboard.press("Enter");
}

test("images come from the file server and go there, also after it was away", async () => {
  // The test stops the server and then tries to log in while nothing listens, which makes the
  // browser report a failed WebSocket connection.
  expectErrors(/WebSocket/);
  const page = await openPage(await returningUser(browser), "viewer.html");
  await setFileSource(page, "Qivara Web File Server Helper");
  await choose(page, "File", "Load Image");
  await logIn(page, "wrong");
  // The refusal must have arrived before the next password is filled in, or the second attempt
  // would overlap with the first.
  await page.getByText("Please try again").waitFor();
  const password = page.getByLabel("Password:");
  await password.fill("secret");
  // The form is sent twice, as by a second Enter before the server has answered the first.
  await password.evaluate((field: HTMLInputElement) => {
    field.form!.requestSubmit();
    field.form!.requestSubmit();
  });
  const files = page.getByRole("option");
  await files.getByText("brain.nii.gz").dblclick();
  await page.getByText(/Image loaded from .*brain.nii.gz/).waitFor();
  // Although the form was submitted twice, the right password may reach the server only once. The
  // earlier attempt does not count here, since it sent another text.
  expect(server.received.filter((text) => text === "secret")).toHaveLength(1);

  await choose(page, "Overlay", "Load Overlay");
  await files.getByText("[study]").waitFor();
  // Choose the folder and its only file by keys alone.
  await page.keyboard.press("Enter");
  await files.getByText("map.nii.gz").waitFor();
  await page.keyboard.press("Enter");
  await page.getByText(/Objectmap loaded from .*map.nii.gz/).waitFor();

  // The time of the last change is taken before the first attempt to save. It must stay the same
  // after Cancel and grow after OK.
  const { mtimeMs } = statSync(join(folder, "brain.nii.gz"));
  const save = async (name: string) => {
    await choose(page, "File", "Save Image");
    await page.getByLabel("File name").fill(name);
    await page.keyboard.press("Enter");
  };
  // The server is too busy to tell the size of a file, and the user presses Enter twice.
  server.intercept = ({ operation }) => (operation === "getFileSize" ? [] : undefined);
  await save("brain");
  await page.keyboard.press("Enter");
  await page.getByText(/brain.nii.gz exists/).waitFor();
  await page.getByRole("button", { name: "Cancel", exact: true }).click();
  // Had the second Enter opened a second question, one would still be visible after Cancel. A
  // count of zero shows that there was just one.
  expect(await page.getByText(/brain.nii.gz exists/).count()).toBe(0);
  expect(statSync(join(folder, "brain.nii.gz")).mtimeMs).toBe(mtimeMs);
  // With the server answering again, the dialog for saving is still open and still holds the name,
  // so Save leads to the same question and OK now overwrites the file.
  server.intercept = undefined;
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await page.getByRole("button", { name: "OK", exact: true }).click();
  // The click on OK returns before the upload has ended, so the file is polled until its time of
  // change moves on.
  await expect.poll(() => statSync(join(folder, "brain.nii.gz")).mtimeMs).toBeGreaterThan(mtimeMs);

  await choose(page, "File", "Save Application State");
  await page.getByLabel("File name").fill("day");
  await page.keyboard.press("Enter");
  // Only "day" was typed, so the page has to add the ending itself.
  await expect.poll(() => readdirSync(folder)).toContain("day.qivwebstate");
  await choose(page, "File", "Load Application State");
  await files.getByText("day.qivwebstate").dblclick();
  await page.getByText(/Application state loaded from .*day.qivwebstate/).waitFor();

  await server.stop();
  // The page must have noticed the loss of the connection before the next step, since only then
  // does loading an image ask for a login again.
  await page.getByText(/Connection to fileserver .* closed/).waitFor();
  await choose(page, "File", "Load Image");
  await logIn(page, "secret");
  await page.getByText(/It may not exist/).waitFor();
  // The argument is evaluated before the assignment, so server.port is still the port of the
  // stopped server and the new one appears at the same address.
  server = await startFileServer(folder, { password: "secret", port: server.port });
  await choose(page, "File", "Save Image");
  await logIn(page, "secret");
  await page.getByLabel("File name").fill("new");
  for (let press = 0; press < 2; press++) await page.keyboard.press("Enter");
  await page.getByText(/Image saved in .*new.nii.gz/).waitFor();
  // Compare all voxels to the last one. Unpacking checks the end of the file itself.
  const voxelsOf = (bytes: Buffer) => gunzipSync(bytes).subarray(-91 * 109 * 91);
  const saved = readFileSync(join(folder, "new.nii.gz"));
  // 91 × 109 × 91 makes 902629 voxels of one byte each, and just these last bytes are compared.
  // The header in front of them may differ between the original and the saved file.
  expect(voxelsOf(saved).equals(voxelsOf(brain))).toBe(true);
  // Enter was pressed twice in the dialog for saving, but only one upload may have been requested.
  expect(server.received.filter((text) => text.includes('"uploadfile"'))).toHaveLength(1);

  // The images that come with the pages are not loaded from the file server.
  await page.goto(pageUrl("viewer.html?image=images/MNI_T1_2mm_stripped_ras.nii.gz"));
  await page.getByText(/Image loaded from .*MNI_T1_2mm/).waitFor();
});

test("studies are imported with the file server at the other end", async () => {
  writeStudy(join(folder, "mouse"), [{ scan: 4, voxels: counting(24) }]);
  const page = await openPage(await returningUser(browser), "paravision.html");
  await page.getByRole("button", { name: "OK", exact: true }).click();
  await setFileSource(page, "Qivara Web File Server Helper");
  await page.getByRole("button", { name: "Import Images from Paravision Study" }).click();
  await logIn(page, "secret");
  // The first directory asked for is the study to import, the second the place for the results. A
  // click on the option enters the folder, and the button with its name shows that this has
  // happened. Selecting earlier could pick the parent folder instead.
  for (const name of ["mouse", "study"]) {
    await page.getByRole("option").getByText(`[${name}]`).click();
    await page.getByRole("button", { name: `${name}/` }).waitFor();
    await page.getByRole("button", { name: "Select Directory" }).click();
  }
  await page.getByText("Job saved in").waitFor();
  // The name of the result is built from the folder of the study, the number of the scan and its
  // method: "mouse", 4 and "FLASH" give mouse_s4_FLASH.nii.gz.
  expect(readdirSync(join(folder, "study"))).toContain("mouse_s4_FLASH.nii.gz");
  await page.getByRole("button", { name: "Show1" }).click();
  await page.getByText(/Image loaded from .*mouse_s4_FLASH.nii.gz/).waitFor();
});

test("the file server converts DICOM files, and keeps its study in order", async () => {
  for (const name of ["dicom", "converted"]) mkdirSync(join(folder, name));
  // This server runs beside the one from beforeEach, on the same folder but with its own port and
  // without a password option. That is why logIn, which uses the other port, is not called in this
  // test.
  const converter = await startFileServer(folder, {
    modules: {
      // Takes the part of the converter: it checks that the page passed on the full path of the
      // chosen folder, then writes two folders with one image each and returns where they are.
      dicomconversion({ inputDirectory, outputDirectory }) {
        expect(inputDirectory).toBe(join(folder, "dicom"));
        for (const kind of ["anat", "func"]) {
          mkdirSync(join(String(outputDirectory), kind));
          writeFileSync(join(String(outputDirectory), kind, `${kind}.nii.gz`), brain);
        }
        return outputDirectory;
      },
    },
  });
  const context = await returningUser(browser);
  const page = await openPage(context, "viewer.html");
  await changePreferences(page, () =>
    page.evaluate(async () => {
      // The stored preferences must have been loaded first, so that they can't arrive later and
      // replace the value set here. The reload below then starts the page with the new preference.
      await qivaraweb.userPreferences.loadedPromise;
      qivaraweb.setPref("internal", true, true);
    }),
  );
  await page.reload();
  await choose(page, "File", "Import DICOM");
  const start = page.getByRole("button", { name: "Import DICOM Images as BIDS" });
  await start.click();
  // Without a file server the button only gives this hint. The same button is pressed again once
  // the source has been set.
  await page.getByText("You need to connect to a local fileserver").waitFor();
  await setFileSource(page, "Qivara Web File Server Helper");
  await start.click();
  await page.getByLabel("Host:").fill(`localhost:${converter.port}`);
  await page.keyboard.press("Enter");
  for (const name of ["dicom", "converted"]) {
    await page.getByRole("option").getByText(name).click();
    await page.getByText(`${name}/`, { exact: true }).waitFor();
    await page.getByRole("button", { name: "Select Directory" }).click();
  }
  // Finds rows of the tree by a part of their text. "func" matches both the folder and
  // func.nii.gz, which is why the drags below take the first match, the folder.
  const node = (name: string) => page.getByRole("treeitem").filter({ hasText: name });
  await node("anat.nii.gz").dblclick();
  await page.getByText(/Image loaded from .*anat.nii.gz/).waitFor();

  // The server may say no without a reason.
  converter.intercept = ({ operation, id }) =>
    operation === "moveDirectory"
      ? [{ type: "filesystemoperations", payload: { result: false, id } }]
      : undefined;
  // Reads the position of each image among its siblings, so the tree can be checked without
  // knowing how it is drawn.
  const folders = () => node("nii.gz").evaluateAll((rows) => rows.map((row) => row.ariaPosInSet));
  await node("anat.nii.gz").dragTo(node("func").first());
  await page.getByText("anat.nii.gz was not moved").waitFor();
  // Each image is still the only one in its folder, so both are at position 1. Had the tree moved
  // the row in spite of the refusal, one of them would be at position 2.
  expect(await folders()).toEqual(["1", "1"]);
  converter.intercept = undefined;
  await node("anat.nii.gz").dragTo(node("func").first());
  // The same drag now succeeds, and the folder on the disk holds func.nii.gz and anat.nii.gz.
  await expect.poll(() => readdirSync(join(folder, "converted/func"))).toHaveLength(2);
  await context.close();
  await converter.stop();
});

test("images come from a bucket of S3 and go there, once its user has signed in", async () => {
  expectErrors(/400.*cognito/, /favicon/);
  // A listing now brings two names at a time. The first part holds a.nii.gz and b.nii.gz, so code
  // that reads only one part would miss brain.nii.gz.
  cloud.listingSize = 2;
  for (const key of [
    "a.nii.gz",
    "b.nii.gz",
    "brain.nii.gz",
    "study/",
    "study/deep-sleep 1/x.nii",
  ]) {
    cloud.objects.set(key, brain);
  }
  const context = await returningUser(browser);
  const page = await openPage(context, "viewer.html");
  await page.evaluate(async () => {
    await qivaraweb.userPreferences.loadedPromise;
    qivaraweb.setPref("enables3", true, true);
  });
  await setFileSource(page, "Amazon S3");
  await choose(page, "File", "Load Image");
  await page.getByRole("tab", { name: "Enter New Bucket" }).click();
  const confirm = page.getByRole("button", { name: "Confirm" });
  await confirm.click();
  await page.getByText("Please fill out").waitFor();
  await page.getByRole("button", { name: "Continue" }).click();
  // The user pool named here does not fit, so the first sign-in is refused. The entry is corrected
  // to us-east-1_pool further down, through the dialog for editing.
  const description = {
    identityPoolId: "us-east-1:pool",
    userPoolId: "us-east-1_other",
    appClientId: "client",
    appWebDomain: "https://scans.auth.us-east-1.amazoncognito.com",
  };
  // The wait for the file chooser is set up before the click that opens it, since an event that
  // fires earlier would be missed.
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "Import" }).click();
  await (
    await chooser
  ).setFiles({
    name: "bucket.json",
    mimeType: "application/json",
    buffer: Buffer.from(JSON.stringify(description)),
  });
  // The blanks in front and in the middle must be removed: " sc ans" becomes "scans".
  await page.getByLabel("Bucket Name:").fill(" sc ans");
  await confirm.click();
  await page.getByText("Created bucket scans").waitFor();

  // Loading an image opens the popup as long as nobody is signed in. The popup is returned so that
  // the caller can look at the message and the address it ends with.
  const signIn = async () => {
    const opened = page.waitForEvent("popup");
    await choose(page, "File", "Load Image");
    const popup = await opened;
    await popup.getByText("Sign in").click();
    return popup;
  };
  const refused = await signIn();
  await refused.getByText(/An error occured during login.*Invalid login token/s).waitFor();
  // The token comes in the address of the popup and must be taken out of it, even when the login
  // is refused.
  expect(refused.url()).not.toContain("id_token");
  await refused.close();
  await page.getByText("Invalid login token").waitFor();
  // The viewer was closed meanwhile.
  const alone = await openPage(context, "qivwebaws.html#access_token=a&id_token=user");
  await alone.getByText("A viewer opens this page").waitFor();
  expect(alone.url()).not.toContain("id_token");
  await alone.close();

  // The user pool was the wrong one.
  await page.evaluate(() => qivaraweb.webfileutil.createAWSMenu());
  await page.getByRole("tab", { name: "Select AWS Bucket" }).click();
  await page.getByLabel("Select a Bucket:").selectOption("scans");
  await page.getByLabel("Edit this bucket").click();
  const edit = page.getByRole("dialog").filter({ hasText: "Edit Entry" });
  await edit.getByLabel("User Pool ID:").fill("us-east-1_pool");
  await edit.getByLabel("App Web Domain:").fill(description.appWebDomain);
  await edit.getByRole("button", { name: "Confirm" }).click();
  await page.getByRole("cell", { name: "us-east-1_pool" }).waitFor();
  await confirm.click();
  await signIn();
  await page.getByRole("option").getByText("brain.nii.gz").dblclick();
  await page.getByText(/Image loaded from brain.nii.gz/).waitFor();

  await choose(page, "File", "Save Image");
  await page.getByLabel("File name").fill("brain");
  await page.keyboard.press("Enter");
  // The name of this file comes only in the second part of the listing.
  await page.getByText("brain.nii.gz exists").waitFor();
  await page.getByRole("button", { name: "OK", exact: true }).click();
  // Saving packs the image anew, so its bytes differ from those put there at the start. The first
  // difference shows that the upload has arrived.
  await expect.poll(() => cloud.objects.get("brain.nii.gz")!.equals(brain)).toBe(false);

  const results = await page.evaluate(async () => {
    const { genericio } = qivaraweb;
    // Turns a rejection into its message, so that results and errors fit into one array. Its
    // entries are awaited one after another, and the later ones depend on the earlier: the file
    // must be written before it is read, and the folder is deleted last.
    const outcome = (work: Promise<unknown>) => work.catch((error: Error) => error.message);
    return [
      await genericio.write("//study/notes.gz", "µ"),
      (await genericio.read("//study/notes.gz")).data,
      await outcome(genericio.getFileSize("/study/notes.gz")),
      await genericio.getMatchingFiles("/*//*.gz"),
      await genericio.getMatchingFiles("study/deep-sleep 1/*.nii*"),
      await outcome(genericio.isDirectory("/study")),
      await outcome(genericio.isDirectory("nowhere")),
      await genericio.makeDirectory("/new/"),
      await outcome(genericio.getFileStats("study")),
      await outcome(genericio.deleteDirectory("study")),
      await outcome(genericio.deleteDirectory("/")),
    ];
  });
  // Leading slashes are dropped from names. The size is 2 because "µ" takes two bytes in UTF-8, so
  // the text was stored as it is, despite the ending gz. The pattern with one folder level finds
  // study/notes.gz but not a.nii.gz.
  expect(results).toEqual([
    ...["study/notes.gz", "µ", 2, ["study/notes.gz"], ["study/deep-sleep 1/x.nii"]],
    ...[true, "No file found", "new/", "getFileStats is not available for S3", undefined],
    "The top folder of a bucket can't be deleted.",
  ]);
  // Deleting "study" removed its own entry and notes.gz, but not the file in the folder below it.
  // A Map keeps the place of a key whose value is replaced, so brain.nii.gz is still third.
  expect([...cloud.objects.keys()]).toEqual([
    ...["a.nii.gz", "b.nii.gz", "brain.nii.gz", "study/deep-sleep 1/x.nii", "new/"],
  ]);

  // A study with a name as ParaVision gives it, and with nothing but folders in it.
  cloud.listingSize = 1000;
  const study = "20190305.m1";
  writeStudy(join(folder, study), [{ scan: 112, voxels: counting(24) }]);
  for (const name of readdirSync(join(folder, study), { recursive: true, encoding: "utf8" })) {
    const file = join(folder, study, name);
    // Only files are copied, so the bucket has no entries for the folders of the study. The page
    // has to derive them from the slashes in the names.
    if (statSync(file).isFile()) cloud.objects.set(`${study}/${name}`, readFileSync(file));
  }
  // The page shares the context of the viewer, so the S3 source and the bucket need not be chosen
  // again. Signing in is needed once more.
  const scanner = await openPage(context, "paravision.html");
  await scanner.getByRole("button", { name: "OK", exact: true }).click();
  const opened = scanner.waitForEvent("popup");
  await scanner.getByRole("button", { name: "Import Images from Paravision Study" }).click();
  await (await opened).getByText("Sign in").click();
  for (const name of [study, "new"]) {
    await scanner.getByRole("option").getByText(`[${name}]`).click();
    await scanner.getByRole("button", { name: `${name}/` }).waitFor();
    await scanner.getByRole("button", { name: "Select Directory" }).click();
  }
  await scanner.getByText("Job saved in").waitFor();
  // The keys stand in the order in which they were written, so they are sorted before comparing.
  // The empty name in the list below yields "new/", the entry of the folder itself.
  const written = [...cloud.objects.keys()].filter((key) => key.startsWith("new/")).sort();
  const names = ["", "20190305.m1_s112_FLASH.nii.gz", "20190305.m1_s112_FLASH.txt"];
  expect(written).toEqual([...names, "log.txt", "paravisionconvert.json"].map((n) => `new/${n}`));
  await scanner.getByRole("button", { name: "Info" }).click();
  await scanner.getByText("#Image Header Info").waitFor();
});

const script = (body: string): CloudAnswer => ({
  headers: { "Content-Type": "text/javascript" },
  body,
});

/** Stands in for the picker of Google Drive, whose user picks a file at once. */
const googleScript = `
  const reply = (result, headers = {}) => Promise.resolve({ result, headers, status: 200 });
  const file = { id: "1", name: "brain.nii.gz", mimeType: "application/gzip" };
  class PickerBuilder {
    setOAuthToken() { return this; }
    setDeveloperKey(key) { this.key = key; return this; }
    setCallback(callback) { this.callback = callback; return this; }
    setOrigin() { return this; }
    addView() { return this; }
    build() { return this; }
    setVisible() { this.callback({ action: "picked", docs: [file] }); }
  }
  globalThis.google = { picker: { PickerBuilder, ViewId: {}, Action: { PICKED: "picked" } } };
  const user = { getAuthResponse: () => ({ access_token: "token" }) };
  let isSignedIn = false;
  globalThis.gapi = {
    load: (modules, { callback }) => callback(),
    client: {
      init: () => Promise.resolve(),
      request: ({ path, params }) => path === "/drive/v3/files"
        ? reply(params.pageToken
          ? { files: ["d", "a"].map((name) => ({ id: name + name, name })) }
          : { files: ["c", "b"].map((name) => ({ id: name + name, name })), nextPageToken: "2" })
        : path.startsWith("/upload")
        ? reply({}, { location: "https://www.googleapis.com/session" })
        : reply({ downloadUrl: "https://www.googleapis.com/content" }),
    },
    auth2: { getAuthInstance: () => ({
      isSignedIn: { get: () => isSignedIn },
      signIn: () => Promise.resolve((isSignedIn = true)),
      currentUser: { get: () => user },
    }) },
  };
`;

test("images come from cloud drives whose keys are there", async () => {
  expectErrors(/503.*session/);
  let uploaded = Buffer.alloc(0);
  let tries = 0;
  // The links from Dropbox and OneDrive both end in /nii.gz/brain.nii.gz. The one from Dropbox
  // does so only if the page asks for ".nii.gz" as its first ending, because slice(1) puts
  // "nii.gz" into the address.
  Object.assign(cloud.answers, {
    "/dropins.js": () =>
      script(`globalThis.Dropbox = {
        choose: ({ success, extensions: [ending] }) => success([{
          link: "https://dl.dropboxusercontent.com/1/view/hidden/" + ending.slice(1) + "/brain.nii.gz",
          name: "my brain.nii.gz",
        }]),
        save: ({ success }) => success(),
      };`),
    "/nii.gz/brain.nii.gz": () => ({ body: brain }),
    "/OneDrive.js": () =>
      script(`globalThis.OneDrive = {
        open: ({ success }) => success({ value: [{
          name: "drive.nii.gz",
          "@microsoft.graph.downloadUrl": "https://www.googleapis.com/nii.gz/brain.nii.gz?key=1",
        }] }),
        save: ({ file, fileName, success }) => success([file, fileName]),
      };`),
    "/api.js": () => script(googleScript),
    "/content": ({ headers }) =>
      headers.authorization === "Bearer token" ? { body: brain } : { status: 401 },
    // The upload breaks off after three bytes, and the sender can go on from there.
    "/session": ({ headers }, body) => {
      // The first request fails with 503. When the sender then asks how far it got, the answer is
      // bytes 0 to 2, "abc". It must go on with "def", which gives "abcdef"; sending everything
      // again would give "abcabcdef".
      tries += 1;
      if (tries === 1) return { status: 503 };
      if (headers["content-range"] === "*/*") {
        uploaded = Buffer.from("abc");
        return { status: 308, headers: { Range: "bytes=0-2" } };
      }
      uploaded = Buffer.concat([uploaded, body]);
      return {};
    },
  } satisfies CloudServices["answers"]);
  // The policy of the pages allows only scripts of drives whose key was there at build time.
  const context = await browser.newContext({ bypassCSP: true });
  const keys = JSON.stringify({ DropboxAppKey: "key", GoogleDriveKey: "key", OneDriveKey: "key" });
  // The keys are imported as a module, so the answer is JavaScript with a default export, in spite
  // of the ending json. The route must be in place before the page opens.
  await context.route("**/cloudkeys.json*", (route) =>
    route.fulfill({ contentType: "text/javascript", body: `export default ${keys}` }),
  );
  const page = await openPage(context, "sources/viewer.html");
  const logged: string[] = [];
  page.on("console", (message) => logged.push(message.text()));
  // This context was not made by returningUser, so the notice for new users is still shown and has
  // to be dismissed.
  await page.getByRole("button", { name: "Do not show this next time" }).click();
  // These are the names the pickers report, not those in the links: Dropbox gives "my
  // brain.nii.gz" for a link that ends in brain.nii.gz.
  const files = { Dropbox: "my brain", "Google Drive": "brain", OneDrive: "drive" };
  for (const [name, file] of Object.entries(files)) {
    await setFileSource(page, `${name} (Load Only)`);
    await choose(page, "File", "Load Image");
    await page.getByText(`Image loaded from ${file}.nii.gz`).waitFor();
    const image = await page.evaluate(() =>
      JSON.stringify(
        document.querySelector("qivweb-orthogonalviewer")!.getimage()!.getCommentList(),
      ),
    );
    // Links must appear nowhere, since anybody who knows one can read the file.
    expect([image, ...logged].filter((text) => /hidden|key=1/.test(text))).toEqual([]);
    // Only one alert may be open at a time, because a click in Playwright fails when its locator
    // matches several buttons.
    await page.getByRole("alert").getByRole("button", { name: "Close" }).click();
  }
  const saved = await page.evaluate(
    async (urls) => {
      const reports: unknown[] = [];
      for (const url of urls) {
        const picker: typeof Dropbox = await import(url);
        await picker.pickWriteFile("https://a.org/x", "x.nii", (...report) => reports.push(report));
      }
      return reports;
    },
    ["dropbox", "onedrive"].map((name) => moduleUrl(`src/cloud/drives/qivweb_simple${name}.ts`)),
  );
  // The Dropbox script calls success without arguments, so the module supplies that message
  // itself. For OneDrive the report is "done" along with the address and the name handed to its
  // save function.
  const done = ["done", ["https://a.org/x", "x.nii"]];
  expect(saved).toEqual([["Success! Files saved to your Dropbox."], done]);

  // This promise is not awaited yet: pickWriteFile goes on only after the question about replacing
  // the contents has been answered, which happens further down, outside the page.
  const upload = page.evaluate(
    async ([genericioUrl, driveUrl]) => {
      const genericio: typeof Genericio = await import(genericioUrl);
      const drive: typeof Drive = await import(driveUrl);
      const pick = await drive.pickWriteFile("single");
      return genericio.write([pick].flat()[0], "abcdef");
    },
    ["core/qiv_genericio.ts", "cloud/drives/qivweb_drivemodule.ts"].map((name) =>
      moduleUrl(`src/${name}`),
    ),
  );
  await page.getByText("Replace contents of selected file").waitFor();
  await page.getByRole("button", { name: "OK", exact: true }).click();
  expect(await upload).toBe("transmission complete");
  const found = await page.evaluate(async (url) => {
    const drive: typeof Drive = await import(url);
    const output: { identifiedFiles?: { name?: string }[] } = {};
    // The files d and a come in the second part of the listing, after c and b, so both parts must
    // be read. The entry with an id is kept without a name, while the unknown x and the empty
    // entry are dropped.
    const wanted = [{ name: "d" }, { id: "1" }, { name: "x" }, {}, { name: "a" }];
    await (await drive.create()).parseAndFetch(wanted, output);
    return output.identifiedFiles;
  }, moduleUrl("src/cloud/drives/qivweb_drivemodule.ts"));
  expect(found).toEqual([{ id: "1" }, { id: "aa", name: "a" }, { id: "dd", name: "d" }]);
  expect(uploaded.toString()).toBe("abcdef");

  // The user's token must go to nobody else, and never without encryption.
  const refusals = await page.evaluate(async (url) => {
    const drive: typeof Drive = await import(url);
    const pick = [await drive.pickReadFile("single")].flat()[0];
    // The first address has the right host but no encryption. The second only begins with the name
    // of the right domain and in fact belongs to example.org, so comparing the start of the host
    // would not be enough.
    const addresses = ["http://www.googleapis.com/content", "https://googleapis.com.example.org/"];
    return Promise.all(
      addresses.map((downloadUrl) => {
        const reply = { result: { downloadUrl }, body: "", headers: {}, status: 200 };
        // This replaces the client for as long as the page lives, so steps that need the usual
        // answers, such as picking the file above, must come before it.
        gapi!.client.request = () => Promise.resolve(reply);
        return drive.downloadFile(pick).catch((error: Error) => error.message);
      }),
    );
  }, moduleUrl("src/cloud/drives/qivweb_drivemodule.ts"));
  expect(refusals).toEqual(Array(2).fill("brain.nii.gz is not stored in Google Drive itself."));
});

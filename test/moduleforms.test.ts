/*
 * Drives module panels in a browser and checks which controls their forms show, how these follow
 * the images in the viewers, and how parameters and reports are saved and loaded. One user is
 * started for all tests, and each test opens its own page, picks a module with choose and reaches
 * its controls through panelOf and controlOf. Results are read back from the form, the viewers or
 * downloaded files. The steps of a test build on each other, so the images, typed values and
 * loaded files must come in the order given.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { alertOf, startReturningUser } from "./applications.js";
import { controlOf, openImages, panelOf, press } from "./dock.js";
import { choose } from "./gallery.js";

const coarse = "images/MNI_T1_2mm_stripped_ras.nii.gz";

const { user } = await startReturningUser();

/**
 * The form in a panel: titles of its folders, open ones with a "+", and labels of its controls with
 * their values.
 */
function formOf(page: Page, panel: string): Promise<string[]> {
  // The query returns folders and controls in document order, so nested folders end up in one flat
  // list, each title ahead of its contents. Closed folders still list their controls, as the DOM
  // is read and not what is visible.
  return panelOf(page, panel)
    .locator(".lil-root")
    .evaluate((form) =>
      [...form.querySelectorAll(".lil-gui, .lil-controller")].map((part) => {
        // Restricted to direct children, so that a folder yields its own title; a control has none
        // and falls through to the lines below.
        const title = part.querySelector(":scope > .lil-title");
        if (title) return (part.classList.contains("lil-closed") ? "" : "+") + title.textContent;
        const field = part.querySelector<HTMLInputElement>("input, select")!;
        // The value of a checkbox does not change with its state, so its checked flag is read
        // instead.
        const value = field.type === "checkbox" ? field.checked : field.value;
        const kind = part.classList.contains("lil-has-slider") ? "slider " : "";
        return `${part.querySelector(".lil-name")!.textContent}: ${kind}${value}`;
      }),
    );
}

test("forms offer what their modules take and give, on pages with one viewer and with two", async () => {
  const single = await openImages(user, `viewer.html?image=${coarse}`);
  await choose(single, "Image Processing", "Smooth Image");
  // The whole form is compared, so an added, missing or reordered control fails here. Only
  // Parameters is open at first.
  expect(await formOf(single, "Smooth Image")).toEqual([
    ...["Inputs", "Input Image: image", "Outputs", "Output Image: image"],
    ...["+Parameters", "Sigma: slider 1", "In mm?: true"],
    ...["Advanced", "Radius Factor: slider 2", "Debug: false"],
  ]);
  await single.close();

  const dual = await openImages(user, `dualviewer.html?image=${coarse}&image2=${coarse}`, 2);
  await choose(dual, "Registration", "Reslice Image");
  const form = await formOf(dual, "Reslice Image");
  // What the module takes and gives stands ahead of its parameters. Were there no open Parameters
  // folder, indexOf would give -1, the slice would drop just the last entry, and the comparison
  // would fail.
  expect(form.slice(0, form.indexOf("+Parameters"))).toEqual([
    "+Inputs",
    ...["+Image to Reslice", "Input Viewer: viewer2", "Input Element: image"],
    ...["+Reference Image", "Input Viewer: viewer1", "Input Element: image"],
    "Reslice Transform: current",
    ...["Output Image", "Output Viewer: viewer1", "Output Element: overlay"],
  ]);

  // The sliders follow the image that the user picks.
  await choose(dual, "Image Processing", "Crop Image");
  // Gives the second viewer an image of another size, so that the two viewers call for different
  // slider ranges.
  await dual.evaluate(() => {
    const image = new globalThis.qivaraweb.QivWebImage();
    image.createImage({ type: "short", dimensions: [30, 20, 1], orientation: "RAS" });
    document.querySelectorAll("qivweb-orthogonalviewer")[1].setimage(image);
  });
  const end = controlOf(dual, "Crop Image", "I-End").locator("input");
  // The panel still takes the first viewer, whose image has 91 voxels along the first axis, with
  // 90 as the last index.
  expect(await end.inputValue()).toBe("90");
  // A click on the title toggles the folder, and selectOption waits until its select is visible.
  await panelOf(dual, "Crop Image").locator(".lil-title", { hasText: "Input Image" }).click();
  await controlOf(dual, "Crop Image", "Input Viewer").locator("select").selectOption("viewer2");
  // The last index of the 30 voxels set above.
  expect(await end.inputValue()).toBe("29");

  // The wheel scrolls a long dock, and turns no slider on the way.
  const dock = dual.locator(".qivlayoutdockcontent");
  const position = () => dock.evaluate(({ scrollTop }) => scrollTop);
  // A low window makes the dock overflow; without that there would be nothing to scroll.
  await dual.setViewportSize({ width: 1000, height: 600 });
  await controlOf(dual, "Crop Image", "I-End").locator(".lil-slider").hover();
  // Read after hover, which may itself scroll the slider into view. A dock at 0 can only go down,
  // so the wheel turns by 60; one at 200, perhaps already at its end, is turned back by 60.
  const before = await position();
  await dual.mouse.wheel(0, before > 0 ? -60 : 60);
  // The call to the wheel returns before the page has scrolled. Waiting for the new position also
  // ensures that the event has arrived before the slider is checked.
  await expect.poll(position).not.toBe(before);
  expect(await end.inputValue()).toBe("29");
  await dual.close();
});

test("a panel fits the image on show wherever it stands, and takes what is typed", async () => {
  const page = await openImages(user, `dualviewer.html?image=${coarse}&image2=${coarse}`, 2);
  /** Marks the first voxels of a slice, or of a head, with the value. */
  const showImage = (dimensions: number[], value: number) =>
    page.evaluate(
      ([dimensions, value]) => {
        const image = new globalThis.qivaraweb.QivWebImage();
        image.createImage({ type: "short", dimensions, orientation: "RAS" });
        // In a slice of 64 by 64 these 150 voxels fill two rows and 22 voxels of the third (64 +
        // 64 + 22), which makes one connected cluster.
        image.voxels.fill(value, 0, 150);
        document.querySelector("qivweb-orthogonalviewer")!.setimage(image);
      },
      [dimensions, value] as const,
    );
  await choose(page, "Segmentation", "Create Mask");
  await panelOf(page, "Create Mask").getByRole("button", { name: "Move to the sidebar" }).click();
  // Sought in the whole page, since the panel has moved to the sidebar.
  const highest = page.locator(".lil-controller", { hasText: "High Threshold" }).locator("input");
  await showImage([30, 20, 10], 7);
  // The field shows the highest value in the image. It is read once, without polling, so the form
  // must have followed by the time showImage returns.
  expect(await highest.inputValue()).toBe("7");
  await page.getByRole("button", { name: "Minimize" }).last().click();
  // The image changes while the panel is minimized, and the panel must have caught up once it is
  // enlarged.
  await showImage([30, 20, 10], 900);
  await page.getByRole("button", { name: "Enlarge" }).last().click();
  expect(await highest.inputValue()).toBe("900");
  // A decimal comma is taken as a point.
  await highest.fill("2,5");
  await highest.press("Enter");
  expect(await highest.inputValue()).toBe("2.5");

  const panel = "Cluster Threshold";
  await choose(page, "Image Processing", panel);
  await showImage([64, 64, 1], 9);
  const size = controlOf(page, panel, "Cluster Size").locator("input");
  // Counts the voxels left in the overlay, or gives undefined as long as there is no overlay.
  const kept = () =>
    page.evaluate(() => {
      const overlay = document.querySelector("qivweb-orthogonalviewer")!.getobjectmap();
      return overlay?.voxels.filter((value) => value > 0).length;
    });
  // Both values lie beyond the end of the slider.
  for (const [least, count] of [
    ["150", 150],
    ["151", 0],
  ] as const) {
    // No Enter follows, so pressing the button has to be enough for the typed number to count. The
    // cluster has 150 voxels: it stays with a least size of 150 and goes with 151.
    await size.fill(least);
    await press(page, panel, "Threshold");
    await expect.poll(kept).toBe(count);
  }
  await page.close();
});

test("parameters are saved, and only what suits them is loaded", async () => {
  const page = await openImages(user, `viewer.html?image=${coarse}`);
  await choose(page, "Image Processing", "Resample Image");
  // The menu is opened anew for each item.
  const pick = async (item: string) => {
    await press(page, "Resample Image", "More");
    await panelOf(page, "Resample Image").getByRole("menuitem", { name: item }).click();
  };
  const load = async (document: object) => {
    // The wait is set up before the click that causes the event; the other way round the event
    // could be missed.
    const chooser = page.waitForEvent("filechooser");
    await pick("Load Parameters");
    const buffer = Buffer.from(JSON.stringify(document));
    await (await chooser).setFiles({ name: "old.param", mimeType: "", buffer });
  };
  const save = async () => {
    const download = page.waitForEvent("download");
    await pick("Save Parameters");
    // The name is made of the module and a date.
    expect((await download).suggestedFilename()).toMatch(/^resampleImage_\d{4}_\d\d_\d\d.param$/);
    return JSON.parse(readFileSync(await (await download).path(), "utf8"));
  };

  const before = await save();
  expect(before.params).toMatchObject({ xsp: 2, interpolation: 1, debug: false });
  const spacing = controlOf(page, "Resample Image", "XSpacing").locator("input");
  // This value lies between two steps of the slider.
  await spacing.fill("1.25");
  await spacing.press("Enter");
  // A typed value is kept as it is and not rounded to a step, while the arrow key below lands on a
  // step again.
  expect((await save()).params.xsp).toBe(1.25);
  await spacing.press("ArrowUp");
  expect((await save()).params.xsp).toBe(1.4);
  // One case for each kind of entry: "3.5" and "true" are text that can be converted, [4] and 2
  // are not valid for their parameters, null leaves its parameter alone without a word, and other
  // is no parameter and is dropped.
  const given = { xsp: "3.5", ysp: [4], zsp: null, interpolation: 2, debug: "true", other: 1 };
  await load({ module: "resampleImage", params: given });
  // The list begins right after the colon and ends with the full stop, so the match also shows
  // that no further parameter is named.
  const left = "without a valid value in old.param stay as they were: Y Spacing, Interpolation.";
  await alertOf(page, "danger").filter({ hasText: left }).waitFor();
  const params = { ...before.params, xsp: 3.5, debug: true };
  // Saves repeatedly until the form has taken the loaded values. The rest of the document must
  // equal the first save.
  await expect.poll(save).toEqual({ ...before, params });
  expect(await spacing.inputValue()).toBe("3.5");

  // The value of xsp would be acceptable, but a file for another module is refused as a whole.
  await load({ module: "smoothImage", params: { xsp: 1 } });
  const reason =
    "Failed to load parameters from old.param (Module name does not match in old.param)";
  await alertOf(page, "danger").filter({ hasText: reason }).waitFor();
  expect((await save()).params).toEqual(params);
  await pick("Reset Parameters");
  // Reset goes back to the values the form started with, not to those last loaded.
  expect(await save()).toEqual(before);
  await page.close();
});

test("a report shows names as they are written, and is saved without markup", async () => {
  const page = await openImages(user, `viewer.html?image=${coarse}`);
  // Holds a tag that would run a script, an entity and an unclosed tag. If the report were parsed
  // as markup, the tags would vanish from the text and the entity would turn into a bare
  // ampersand.
  const name = "<img src=x onerror=alert(1)>&amp;<b>.nii.gz";
  await page.evaluate((name) => {
    document.querySelector("qivweb-orthogonalviewer")!.getimage()!.setFilename(name);
  }, name);
  await choose(page, "Image Processing", "Reorient Image");
  await press(page, "Reorient Image", "Execute");
  const dialog = page.locator(".modal.show", { hasText: "Module Reorient Image done." });
  await dialog.getByText(`input:${name}`).waitFor();
  expect(await dialog.locator(".modal-body :is(img, b)").count()).toBe(0);

  const download = page.waitForEvent("download");
  await dialog.getByRole("button", { name: "Save To File" }).click();
  expect((await download).suggestedFilename()).toBe("log.txt");
  const text = readFileSync(await (await download).path(), "utf8");
  // The saved text keeps the line breaks and the tab of the report, and below it the name exactly
  // as it was set.
  expect(text).toMatch(/^Reoriented\n---\n\t input:/);
  expect(text).toContain(name);
  await page.close();
});

/*
 * Tests the building blocks of the user interface (dialogs, alerts, menus, trees, console and
 * element registration) on a gallery page that shows them. One browser page is shared by all
 * tests, so a change to it, such as the size of its window, lasts into later tests. A hook after
 * each test releases the mouse and clears dialogs, console and alerts. Most tests build something
 * through gallery.webutil inside the page, act on it with real keys and pointer moves, and compare
 * what the page then shows. Drops of files and links are the exception and are sent as synthetic
 * events.
 */
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { moduleUrl, startBrowser } from "./browser.js";
import { choose, openGallery } from "./gallery.js";
import type { Gallery } from "./pages/gallery.js";

/**
 * This object exists only in the page, so it can be used only inside functions that are handed to
 * evaluate and its relatives.
 */
declare const gallery: Gallery;

const browser = await startBrowser();
const page = await openGallery(browser);
afterEach(async () => {
  // A test that fails in the middle of a drag would otherwise leave the button pressed for the
  // next one.
  await page.mouse.up();
  await page.evaluate(() => {
    gallery.dialog.hide();
    gallery.consoleElement.hide();
    document.querySelectorAll(".alert").forEach((alert) => alert.remove());
  });
});

test("strings are shown as they are written, templates as markup", async () => {
  // If this were ever inserted as markup, the image would fail to load and its handler would set
  // window.broken.
  const bad = "<img src=x onerror='window.broken = true'><b>bold</b>";
  const shown = await page.evaluate((text) => {
    const { webutil } = gallery;
    const parent = webutil.creatediv({ parent: document.body });
    webutil.createbutton({ name: text, parent, tooltip: text });
    webutil.createlabel({ name: text, parent });
    webutil.createcheckbox({ name: text, parent });
    webutil.createradiobuttonset({ values: [text], parent });
    webutil.createselect({ values: [text], parent });
    webutil.createMenuItem(webutil.createDropdownMenu(text, parent), text);
    webutil.createCollapseElement(parent, text);
    webutil.tooltip(parent);
    webutil.createAlert(text, true);
    const modal = webutil.showDialog({ title: text, message: text, buttons: [{ name: text }] });
    const dialog = webutil.createdialog(text);
    // The test holds a reference to the dialog, so its content can still be examined after it is
    // hidden.
    modal.hide();
    const places = [parent, document.querySelector(".alert")!, modal.dialog, dialog.getHeader()!];
    // Splitting at the text gives one piece more than there are occurrences, hence the minus one.
    // Tags count the elements that exist only if the text was parsed as markup.
    return places.map((place) => ({
      tags: place.querySelectorAll("img, b").length,
      texts: place.textContent!.split(text).length - 1,
    }));
  }, bad);
  // The parent shows the text 8 times: button, label, checkbox, radio button, option, menu, menu
  // item and collapse element. The dialog shows it 3 times, as title, message and button. The
  // tooltip is an attribute or a later popup and adds nothing to the text.
  expect(shown).toEqual([
    { tags: 0, texts: 8 },
    { tags: 0, texts: 1 },
    { tags: 0, texts: 3 },
    { tags: 0, texts: 1 },
  ]);
  expect(await page.evaluate(() => "broken" in window)).toBe(false);
});

test("long names of files stay inside dialogs and alerts", async () => {
  const kept = await page.evaluate((name) => {
    const { webutil } = gallery;
    const modal = webutil.showDialog({ title: name, message: name, buttons: [{ name: "OK" }] });
    webutil.createAlert(name, true);
    // scrollWidth grows beyond clientWidth when content sticks out. The name has 6 × 60 = 360
    // characters without a space, so it fits only if it may be broken anywhere.
    const places = [...document.querySelectorAll(".modal-content, .alert")]
      .filter((place) => place.textContent!.includes(name))
      .map(({ scrollWidth, clientWidth }) => scrollWidth <= Math.min(clientWidth, innerWidth));
    modal.hide();
    return places;
  }, "brain_".repeat(60));
  expect(kept).toEqual([true, true]);
});

test("all of a long alert can be read", async () => {
  await page.evaluate(() =>
    gallery.webutil.createAlert("Failed to read slice. ".repeat(500), true),
  );
  // After scrolling to the end, the lower edge of the text is measured against that of the window.
  // A negative result means that the last line is in view.
  const end = await page.locator(".alert").evaluate((alert) => {
    alert.scrollTop = alert.scrollHeight;
    const text = document.createRange();
    text.selectNodeContents(alert);
    return text.getBoundingClientRect().bottom - innerHeight;
  });
  expect(end).toBeLessThan(0);
});

test("a message closes at the cross in its corner", async () => {
  // The void matters: returning the promise would make evaluate wait for an answer that is given
  // only by the click below.
  await page.evaluate(() => void gallery.webutil.alertDialog("No image is in memory"));
  const message = page.locator(".modal.show", { hasText: "No image is in memory" });
  await message.getByRole("button", { name: "Close" }).click();
  await message.waitFor({ state: "detached" });
});

test("a question that was answered by Enter does not come back", async () => {
  await page.evaluate(() => {
    const { createbutton, promptDialog } = gallery.webutil;
    const callback = () => void promptDialog("New name");
    // The button has the focus when the question opens and may get it back afterwards. If that
    // happened while Enter was still being handled, the same key would press the button again and
    // reopen the question.
    createbutton({ name: "Rename", parent: document.body, callback }).focus();
  });
  await page.keyboard.press("Enter");
  const question = page.locator(".modal.show", { hasText: "New name" });
  await question.getByRole("textbox").press("Enter");
  await question.waitFor({ state: "detached" });
});

test("every id is there once, and whatever refers to one finds it", async () => {
  const wrong = await page.evaluate(() => {
    // Every panel is shown first, so that the ids of all of them are in the document together and
    // clashes can be found.
    for (const panel of Object.values(gallery.panels)) panel.show();
    const ids = [...document.querySelectorAll("[id]")].map(({ id }) => id);
    const references = ["for", "aria-controls", "aria-labelledby", "data-bs-target"];
    // A target is written as a selector with a leading #, the other attributes as a bare id, so
    // the # is removed before comparing.
    const named = references.flatMap((name) =>
      [...document.querySelectorAll(`[${name}]`)].map((element) =>
        element.getAttribute(name)!.replace(/^#/, ""),
      ),
    );
    // An id whose first position lies before its own is a repetition; for ids a, b, a only the
    // last one is listed.
    return {
      repeated: ids.filter((id, i) => ids.indexOf(id) < i),
      missing: named.filter((id) => !ids.includes(id)),
    };
  });
  expect(wrong).toEqual({ repeated: [], missing: [] });
});

// Each row pairs a text with what must be left of it. Scripts, styles, frames and drawings vanish
// with their content, while an unknown tag such as constructor loses only the tag. That name is
// also a property of ordinary objects, so a careless lookup in a table of permitted tags would
// find it. Only the https link stays a link; the javascript and http ones keep just their text.
test.each([
  ["<h3>Image</h3><ul><li>a &lt; b</li></ul><hr>", "<h3>Image</h3><ul><li>a &lt; b</li></ul><hr>"],
  ["<b onclick='evil()' style='position:fixed'>x</b>", "<b>x</b>"],
  ["<script>evil()</script><style>*{}</style><iframe src='https://x.org'></iframe>y", "y"],
  ["<svg><a href='https://x.org'>z</a></svg><constructor>w</constructor>", "w"],
  ["<a href='javascript:evil()'>x</a><a href='http://x.org'>y</a>", "xy"],
  [
    "<a href='https://x.org/?a=1&b=\"'>x</a>",
    '<a target="_blank" rel="noopener" href="https://x.org/?a=1&amp;b=&quot;">x</a>',
  ],
])("of the markup text %s only the harmless part remains", async (text, expected) => {
  const shown = await page.evaluate((markup) => {
    const block = document.createElement("div");
    block.append(gallery.webutil.contentNode(gallery.webutil.markup(markup)));
    // Comments are cut out before comparing, since they show nothing on the page.
    return block.getHTML().replaceAll(/<!--.*?-->/g, "");
  }, text);
  expect(shown).toBe(expected);
});

test("menus open, move and choose by keys", async () => {
  await page.locator(".navbar").getByRole("button", { name: "Edit" }).focus();
  for (const key of ["Enter", "ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await expect.poll(() => page.locator(".alert").innerText()).toBe("You chose Paste.");
  expect(await page.locator(".dropdown-menu.show").count()).toBe(0);
});

test("an open menu stays inside the window and scrolls when it is long", async () => {
  await page.setViewportSize({ width: 1000, height: 600 });
  for (const name of ["Image Processing", "Help"]) {
    await page.locator(".navbar").getByRole("button", { name }).click();
    // boundingBox fails when it finds two elements, so this also demands that opening the second
    // menu closes the first.
    const box = (await page.locator(".dropdown-menu.show").boundingBox())!;
    expect(box.x + box.width).toBeLessThanOrEqual(1000);
    expect(box.y + box.height).toBeLessThanOrEqual(600);
  }
});

describe("dialogs", () => {
  /** Starts a question and keeps its answer on the page. */
  const ask = (question: keyof Gallery["questions"]) =>
    page.evaluate((name) => {
      document.body.dataset.answer = "none";
      gallery.questions[name]().then(
        (answer) => (document.body.dataset.answer = JSON.stringify(answer)),
        (error: Error) => (document.body.dataset.answer = error.message),
      );
    }, question);
  const answer = () => page.evaluate(() => document.body.dataset.answer);

  // Escape answers confirm with false and prompt with null. It does not close choice, so the Enter
  // after it still picks "local". The last row expects a text without quotation marks, which can
  // only come from the branch for errors.
  test.each([
    ["confirm", ["Enter"], "true"],
    ["confirm", ["Escape"], "false"],
    ["prompt", ["x", "Enter"], '"x"'],
    ["prompt", ["Escape"], "null"],
    ["name", ["x", "Enter"], '{"name":"x"}'],
    ["choice", ["Escape", "Enter"], '"local"'],
    ["emptyChoice", ["Enter"], "Failed to find anything"],
  ] as const)("%s answers %j with %s", async (question, keys, expected) => {
    await ask(question);
    for (const key of keys) await page.keyboard.press(key);
    await expect.poll(answer).toBe(expected);
    // The gallery keeps its large dialog.
    const left = page.locator(".modal:not(:has(.modal-lg)), .modal-backdrop");
    // Both the dialog and the backdrop behind it must go, because a backdrop left over would block
    // the whole page.
    await expect.poll(() => left.count()).toBe(0);
  });

  test("a question over a dialog covers it, and an alert covers both", async () => {
    await choose(page, "Dialogs", "Large");
    await ask("confirm");
    await page.evaluate(() => gallery.webutil.createAlert("Created a folder"));
    // Asks the browser which element lies uppermost at the centre of the given one. The hit may be
    // a child, such as an icon in a button, so contains is used instead of a comparison.
    const onTop = (selector: string) =>
      page.locator(selector).evaluate((element) => {
        const { left, top, width, height } = element.getBoundingClientRect();
        const hit = document.elementFromPoint(left + width / 2, top + height / 2);
        return element.contains(hit);
      });
    expect(await onTop(".modal.show .btn-primary")).toBe(true);
    expect(await onTop(".alert .btn-close")).toBe(true);
    expect(await onTop(".modal-lg .btn-close")).toBe(false);
    // The first Escape closes only the question, after which the large dialog can be reached
    // again. The second one closes that dialog too.
    await page.keyboard.press("Escape");
    expect(await onTop(".modal-lg .btn-close")).toBe(true);
    await page.keyboard.press("Escape");
  });

  test("the floating dialog follows the pointer as far as the window's edge", async () => {
    // The window is so low that the dialog can hardly move up or down.
    await page.setViewportSize({ width: 1000, height: 600 });
    await page.evaluate(() => gallery.dialog.show());
    const place = () => page.locator(".qivdialog:visible").boundingBox();
    const title = page.getByText("Region of Interest");
    // The dialog begins at x = 340 and is gripped 26 pixels from its left edge. Moving the pointer
    // to 500 therefore puts that edge at 500 - 26 = 474.
    await title.hover({ position: { x: 10, y: 10 } });
    await page.mouse.down();
    await page.mouse.move(500, 300, { steps: 5 });
    await expect.poll(place).toMatchObject({ x: 474 });
    // Following the pointer would put the dialog at -526, but it stops 2 pixels from the edge.
    await page.mouse.move(-500, 300, { steps: 5 });
    await expect.poll(place).toMatchObject({ x: 2 });
    // The button is still held down, yet the dialog must stay where it is: the drag does not
    // resume when the pointer comes back from outside the window.
    await page.mouse.move(700, 300);
    expect((await place())!.x).toBe(2);
    await page.mouse.up();
    // Showing the dialog again forgets the drag and returns it to its initial place.
    await page.evaluate(() => {
      gallery.dialog.hide();
      gallery.dialog.show();
    });
    expect(await place()).toMatchObject({ x: 340, y: 140 });
  });

  test("a click on the name of a box beside a floating dialog's buttons ticks it", async () => {
    await page.evaluate(() => {
      const parent = gallery.dialog.getFooter()!;
      gallery.webutil.createcheckbox({ name: "Normalize", parent });
      gallery.dialog.show();
    });
    // The click lands on the words and not on the box, so it works only if the label is tied to
    // its box and the dialog lets the click through.
    await page.getByText("Normalize").click();
    expect(await page.getByLabel("Normalize").isChecked()).toBe(true);
  });
});

test("a tooltip stands beside its button until it is pressed or left", async () => {
  await page.evaluate(() => {
    const { createbutton, tooltip } = gallery.webutil;
    const parent = gallery.dialog.getFooter()!;
    tooltip(createbutton({ name: "Fast", parent, tooltip: "Pressed fast" }));
    gallery.dialog.show();
  });
  const button = page.getByRole("button", { name: "Fast" });
  const tooltips = page.locator(".tooltip", { hasText: "Pressed fast" });
  await button.click();
  // A tooltip may appear with a delay, so the test waits to make sure that the press has called
  // off one that was already on its way.
  await page.waitForTimeout(600);
  expect(await tooltips.count()).toBe(0);
  // The pointer has to leave first, since resting on the button does not count as entering it
  // again.
  await page.mouse.move(0, 0);
  await button.hover();
  await tooltips.waitFor();
  await page.mouse.move(0, 0);
  await tooltips.waitFor({ state: "detached" });

  // People who use keys have no other way to read a tooltip.
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Tab");
  await tooltips.waitFor();
  await page.keyboard.press("Shift+Tab");
  await tooltips.waitFor({ state: "detached" });
});

test("dropped files reach the page unless a dialog is open", async () => {
  const drag = (type: string) =>
    page.evaluate((name) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(["1"], "brain.nii.gz"));
      dataTransfer.items.add(new File(["2"], "overlay.nii.gz"));
      const event = new DragEvent(name, { dataTransfer, bubbles: true, cancelable: true });
      document.body.dispatchEvent(event);
      return event.defaultPrevented;
    }, type);
  const banner = () => page.getByText("Drop Files to Load").count();

  await drag("dragover");
  expect(await banner()).toBe(1);
  await drag("drop");
  expect(await banner()).toBe(0);
  expect(await page.locator(".alert").innerText()).toBe("Dropped brain.nii.gz, overlay.nii.gz");

  await page.evaluate(() => {
    gallery.webutil.dismissAlerts();
    // Shows and hides do not pair up here. Hiding a console that is not open must release nothing,
    // and a dialog shown twice must be released by a single hide. In the end only the console
    // still blocks drops.
    gallery.consoleElement.hide(); // holds no block yet
    gallery.consoleElement.show();
    gallery.dialog.show();
    gallery.dialog.show();
    gallery.dialog.hide();
  });
  // Blocked drops are still cancelled, because otherwise the browser would open the file in place
  // of the page. Only the banner and the report are left out.
  expect(await drag("dragover")).toBe(true);
  expect(await drag("drop")).toBe(true);
  expect((await banner()) + (await page.locator(".alert").count())).toBe(0);
  // With the last block gone, the same drop is reported again.
  await page.evaluate(() => gallery.consoleElement.hide());
  await drag("drop");
  expect(await page.locator(".alert").count()).toBe(1);
});

test("a dropped link does not open in place of the page, and text reaches a field", async () => {
  const stopped = await page.evaluate(() => {
    const field = document.createElement("textarea");
    document.body.append(field);
    return [document.body, field].map((place) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData("text/uri-list", location.href);
      const event = new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true });
      // dispatchEvent returns false for a cancelled event, so true here means that the page
      // stopped the drop. The text field must get its event uncancelled, or the browser could not
      // insert the text.
      return !place.dispatchEvent(event);
    });
  });
  expect(stopped).toEqual([true, false]);
});

test("the console collects the log while it is open, whatever is logged", async () => {
  const logged: string[] = [];
  // This listener hears the browser's own console, which shows that messages still arrive there
  // while the page collects them.
  page.on("console", (message) => logged.push(message.text()));
  const text = await page.evaluate(() => {
    const { consoleElement } = gallery;
    // An object that contains itself makes JSON.stringify throw, so the console needs another way
    // to write it.
    const circle: Record<string, unknown> = {};
    circle.self = circle;
    console.log("before");
    consoleElement.show();
    console.log("a", 1, { x: 2 });
    // None of these has a useful JSON form: undefined and functions give no text at all, and an
    // error gives only {}.
    console.log(circle, undefined, consoleElement.constructor, new Error("broken"));
    // The array has 2 to the power of 28 elements, about 268 million. Written out it would exhaust
    // the memory, so only its type may appear.
    console.log({ voxels: new Uint8Array(2 ** 28) });
    consoleElement.hide();
    console.log("after");
    return consoleElement.getWidgetBase()!.textContent;
  });
  // Each value is followed by a space and each call by a line break, so splitting at the two
  // together gives one entry per call. What was logged before opening and after closing is absent.
  expect(text.trimEnd().split(" \n")).toEqual([
    '"a" 1 {"x":2}',
    "[object Object] undefined function Error: broken",
    '{"voxels":"[object Uint8Array]"}',
  ]);
  expect(logged).toEqual(expect.arrayContaining(["before", "a 1 {x: 2}", "after"]));
});

test("elements are registered after every one that they call", async () => {
  const order = await page.evaluate(
    async (address) => {
      // The query at the end of the address makes the browser load a separate copy of the module,
      // whose list of elements starts out empty and does not mix with the gallery's.
      const { defineElement, registerElements } = await import(address);
      const order: string[] = [];
      const element = (name: string) =>
        class extends HTMLElement {
          connectedCallback() {
            order.push(name);
          }
        };
      // The tags stand in the document before they are defined. Defining one then upgrades it at
      // once and runs its connectedCallback, so the list records the order of registration.
      for (const tag of ["t-application", "t-viewer", "t-layout"]) {
        document.body.append(document.createElement(tag));
      }
      // The definitions come in the opposite order to the one needed. The layout depends on
      // nothing, the viewer on the layout, and the application on both, which leaves only one
      // valid order.
      defineElement("t-application", element("application"), ["t-viewer", "t-layout"]);
      defineElement("t-viewer", element("viewer"), ["t-layout"]);
      defineElement("t-layout", element("layout"));
      registerElements();
      return order;
    },
    `${moduleUrl("src/coreweb/toolkit/elements.ts")}?fresh`,
  );
  expect(order).toEqual(["layout", "viewer", "application"]);
});

test("a page tells of an element that nobody has loaded", async () => {
  const errors = await page.evaluate(
    async (address) => {
      const { registerElements } = await import(address);
      document.body.append(document.createElement("qivweb-forgotten"));
      const { error } = console;
      const errors: string[] = [];
      // The replacement is in place only for this one call and is undone before returning, so
      // other messages still reach the real console.
      console.error = (text: string) => errors.push(text);
      registerElements();
      console.error = error;
      return errors;
    },
    `${moduleUrl("src/coreweb/toolkit/elements.ts")}?alone`,
  );
  expect(errors).toEqual([expect.stringContaining("<qivweb-forgotten>")]);
});

test("an alert takes the place of what informs or shows progress, never of a failure", async () => {
  const texts = async () =>
    (await page.locator(".alert").allInnerTexts()).map((text) => text.trim());
  const placesOfAlerts = () =>
    page.locator(".alert").evaluateAll((all) =>
      all.map((alert) => {
        const { top, bottom } = alert.getBoundingClientRect();
        return { top, bottom };
      }),
    );
  // From here on the page's timers move only when the test advances them, which makes the
  // lifetimes below exact. The clock stays installed for the tests that follow.
  await page.clock.install();
  await page.evaluate(() => {
    const { webutil } = gallery;
    webutil.createAlert("failed", true);
    // The same failure is reported a second time, but only one alert with its text may be left.
    webutil.createAlert("failed", true, null, null);
    webutil.createAlert("loading", "progress", 30, 0, { makeLoadSpinner: true });
  });
  expect(await texts()).toEqual(["failed", "loading"]);
  const [failed, loading] = await placesOfAlerts();
  // The alerts are stacked: the failure starts 70 pixels from the top and the progress message
  // lies wholly below it.
  expect([failed.top, loading.top > failed.bottom]).toEqual([70, true]);

  // The new alert replaces "loading" but leaves the failure alone. It is still there after 10,400
  // ms and gone by 10,600 ms, while the failure stays until somebody closes it.
  await page.evaluate(() => gallery.webutil.createAlert("loaded", false, null, 2500));
  await page.clock.runFor(10_400);
  expect(await texts()).toEqual(["failed", "loaded"]);
  await page.clock.runFor(200);
  expect(await texts()).toEqual(["failed"]);
  await page.locator(".alert button").click();
  await expect.poll(texts).toEqual([]);

  // A message about work in the background stays, whatever is reported meanwhile.
  const endOther = await page.evaluateHandle(() => {
    const endWork = gallery.webutil.announceWork("smoothing");
    const endOther = gallery.webutil.announceWork("registering");
    gallery.webutil.createAlert("loaded");
    // Each function ends only its own message, so "registering" must survive this call.
    endWork();
    return endOther;
  });
  expect(await texts()).toEqual(["registering", "loaded"]);
  const boxes = await placesOfAlerts();
  expect(boxes[1].top).toBeGreaterThan(boxes[0].bottom);
  // At the height of the lower alert, but 20 pixels from the window's left edge, no alert may be
  // hit; otherwise the space beside it would swallow clicks meant for the page.
  const isHit = await page.evaluate(
    (y) => document.elementFromPoint(20, y)!.closest(".alert") !== null,
    boxes[1].top + 5,
  );
  expect(isHit).toBe(false);
  await page.clock.runFor(8_100);
  // Neither the time that has passed nor dismissing all alerts ends a message about work; only its
  // own function does.
  await page.evaluate(() => gallery.webutil.dismissAlerts());
  expect(await texts()).toEqual(["registering"]);
  await page.evaluate((endOther) => endOther(), endOther);
  expect(await texts()).toEqual([]);
});

describe("a tree", () => {
  const row = (name: string) => page.getByRole("treeitem", { name, exact: true });
  const answer = () => page.locator(".alert").innerText();
  beforeEach(() => page.evaluate(() => gallery.panels.Study.show()));

  test("opens, selects and offers its menus by keys alone", async () => {
    await row("anat").focus();
    const press = async (...keys: string[]) => {
      for (const key of keys) await page.keyboard.press(key);
    };
    // End goes to the last row and ArrowUp to the closed folder above it. The first ArrowRight
    // opens that folder, the second steps onto its first child.
    await press("End", "ArrowUp", "ArrowRight", "ArrowRight");
    expect(await page.locator("li:focus").innerText()).toContain("rest.nii.gz");
    await press("Shift+F10", "ArrowDown", "Enter");
    await expect.poll(answer).toBe("You chose to load rest.nii.gz.");
    // The focus returns to the place where the menu was opened.
    await expect.poll(() => page.locator("li:focus").innerText()).toContain("rest.nii.gz");
    // The first ArrowLeft goes from the file up to its folder, the second closes the folder.
    // Closed rows are absent from the page, hence the count of 0.
    await press("ArrowLeft", "ArrowLeft");
    expect(await row("rest.nii.gz").count()).toBe(0);
    await press("Enter");
    expect(await row("rest.nii.gz").count()).toBe(1);
  });

  test("shows the menu of the node that was clicked, and one menu at a time", async () => {
    const menu = page.locator(".qivcontextmenu");
    await row("t1.nii.gz").click({ button: "right" });
    await row("anat").click({ button: "right" });
    await expect.poll(() => menu.count()).toBe(1);
    // The option force skips the check that the item is enabled, so the click is really made. For
    // a folder it must have no effect.
    await menu.getByRole("menuitem", { name: "Load Image" }).click({ force: true });
    expect(await page.locator(".alert").count()).toBe(0);
    await row("anat").getByRole("button").click();
    await menu.getByRole("menuitem", { name: "File Info" }).click();
    expect(await answer()).toBe("You chose anat.");
    // This file offers no menu, and the right click must not leave an older one open either.
    await row("notes.txt").click({ button: "right" });
    expect(await menu.count()).toBe(0);
  });

  test("is drawn as far as somebody looks, however long it is", async () => {
    await page.evaluate(() => {
      const parent = document.createElement("div");
      parent.id = "manyscans";
      Object.assign(parent.style, { height: "200px", overflow: "auto" });
      document.body.prepend(parent);
      // The names run from scan 0 to scan 2999.
      const nodes = Array.from({ length: 3000 }, (_, i) => ({ text: `scan ${i}` }));
      new gallery.webutil.TreeView({ parent, label: "Many scans", nodes });
    });
    const scans = page.getByRole("tree", { name: "Many scans" }).getByRole("treeitem");
    expect(await scans.count()).toBeLessThan(1000);
    const drawn = await scans.count();
    // The last row drawn so far is not the last of the tree; bringing it into view must make the
    // tree draw more.
    await scans.last().scrollIntoViewIfNeeded();
    await expect.poll(() => scans.count()).toBeGreaterThan(drawn);
    await scans.first().focus();
    // The key has to reach a row that may not have been drawn yet, so the tree must draw up to it
    // before moving the focus.
    await page.keyboard.press("End");
    await expect.poll(() => page.locator("li:focus").innerText()).toContain("scan 2999");
    // The list stands at the top of the shared page, where its first row would be taken for the
    // first row of the Study tree in the next test.
    await page.evaluate(() => document.querySelector("#manyscans")!.remove());
  });

  test("moves what is dragged, but nothing below itself", async () => {
    // The file lies inside the folder that is dragged onto it, so the move must be refused without
    // any report.
    await row("anat").dragTo(row("t1.nii.gz"));
    expect(await page.locator(".alert").count()).toBe(0);
    await row("t2.nii.gz").dragTo(row("func"));
    expect(await answer()).toBe("You chose t2.nii.gz from anat to func.");
    // One pixel below the upper edge of a row means before it, not into it. The file thus lands
    // beside anat at the top level, which has no name to show in the message.
    await row("t2.nii.gz").dragTo(row("anat"), { targetPosition: { x: 30, y: 1 } });
    expect(await answer()).toBe("You chose t2.nii.gz from func to .");
    expect(await page.getByRole("treeitem").first().innerText()).toContain("t2.nii.gz");
  });
});

/*
 * Sends real mouse, wheel, key and touch input to a page with four views, and checks the picks,
 * zoom factors and voxel positions that result. All tests share one page, but a new stage is made
 * before each of them. They find screen positions with placeOf, act there, and then read the
 * outcome through zoomFactors and getPicks. Picks pile up on the stage until getPicks takes them,
 * so a test has to collect them before it checks the next action.
 */
import { beforeEach, expect, test } from "vitest";
import type { Vec3 } from "../src/core/types.js";
import { openPage, startBrowser } from "./browser.js";
import type { Scenes } from "./pages/scenes.js";

/**
 * These two are globals of the page. They can be used only inside functions that are sent there
 * with evaluate.
 */
declare const scenes: Scenes;
declare const stage: InstanceType<Scenes["Stage"]>;

const browser = await startBrowser();
const page = await openPage(browser, "test/pages/scenes.html");
await page.waitForFunction(() => "scenes" in globalThis);

beforeEach(() =>
  page.evaluate(() => {
    const image = new scenes.QivWebImage();
    image.createImage({ type: "uchar", dimensions: [60, 80, 70], spacing: [2, 2, 2] });
    // As a global, the stage can be reached by later evaluate calls, which share no local
    // variables with this one.
    (globalThis as { stage?: unknown }).stage = new scenes.Stage(image);
    document.body.append(document.createElement("input"));
    stage.draw();
  }),
);

const placeOf = (view: number, voxel: Vec3) =>
  page.evaluate(([view, voxel]) => stage.placeOf(view, voxel), [view, voxel] as const);

async function drag(
  from: [number, number],
  to: [number, number],
  button: "left" | "middle" | "right" = "left",
): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down({ button });
  await page.mouse.move(...to);
  // Keeps the button down until a frame begins, so that the move can be handled before the
  // release.
  await page.evaluate(() => new Promise(requestAnimationFrame));
  await page.mouse.up({ button });
}

/** The zoom factor of each view, after the next frame. */
const zoomFactors = () =>
  page.evaluate(async () => {
    await new Promise(requestAnimationFrame);
    // Rounding to four decimals lets products such as 0.5 * 0.97 be compared exactly.
    return stage.views.map(({ controls }) => Number(controls.getZoomFactor().toFixed(4)));
  });

/**
 * Taking the picks also empties the list, so each call returns only what came after the one
 * before.
 */
const getPicks = () => page.evaluate(() => stage.picks.splice(0) as [Vec3, number, number][]);

test("the main button picks the voxel under the pointer until it leaves the view", async () => {
  const spacing = 2;
  const [first, second, outside] = await Promise.all([
    placeOf(2, [10, 20, 35]),
    placeOf(2, [40, 60, 35]),
    placeOf(1, [30, 40, 35]),
  ]);
  await drag(first, second);
  // The button is up by now, so this move must not add a fourth pick.
  await page.mouse.move(...first);
  const picks = await getPicks();
  expect(
    picks.map(([place, plane, state]) => [
      place.slice(0, 2).map((value) => Math.round(value / spacing)),
      plane,
      state,
    ]),
  ).toEqual([
    [[10, 20], 2, 0],
    [[40, 60], 2, 1],
    [[40, 60], 2, 2],
  ]);
  const pressedAndReleased = [
    [2, 0],
    [2, 2],
  ];
  // The drag ends over view 1, so view 2 reports the press (0) and the release (2), but no move
  // (1).
  await drag(first, outside);
  expect((await getPicks()).map(([, plane, state]) => [plane, state])).toEqual(pressedAndReleased);

  // The button was released over another window, and the pointer comes back without it.
  await page.mouse.move(...first);
  await page.mouse.down();
  await page.evaluate(([clientX, clientY]) => {
    // A move without pressed buttons must end the pick. The real move and release that follow then
    // add nothing.
    document.dispatchEvent(new MouseEvent("mousemove", { clientX, clientY, buttons: 0 }));
  }, second);
  await page.mouse.move(...second);
  await page.mouse.up();
  expect((await getPicks()).map(([, plane, state]) => [plane, state])).toEqual(pressedAndReleased);
});

test("what is grabbed by a pan stays under the pointer, in every view and zoom", async () => {
  const center: Vec3 = [30, 40, 35];
  const way = [24, -13];
  for (const zoom of [1, 0.3]) {
    await page.evaluate((zoom) => {
      // Factors multiply the present zoom: the first round leaves it at 1, and the second makes it
      // 0.3.
      for (const { controls } of stage.views) controls.zoomCamera(zoom);
    }, zoom);
    expect(await zoomFactors()).toEqual([zoom, zoom, zoom, zoom]);
    for (const view of [0, 1, 2, 3]) {
      const [x, y] = await placeOf(view, center);
      await drag([x, y], [x + way[0], y + way[1]], "right");
      const [newX, newY] = await placeOf(view, center);
      // The drag began exactly on the voxel, so the voxel must have moved by the same pixels as
      // the pointer.
      expect([newX - x, newY - y].map(Math.round)).toEqual(way);
    }
  }
});

test("the near side of a 3D view follows a turn", async () => {
  // The 3D view starts with the end of the second axis towards the viewer.
  const nearSide: Vec3 = [30, 79, 35];
  const [x, y] = await placeOf(3, nearSide);
  await drag([600, 600], [620, 610]);
  const [newX, newY] = await placeOf(3, nearSide);
  expect(newX).toBeGreaterThan(x + 2);
  expect(newY).toBeGreaterThan(y + 2);
  expect(await getPicks()).toEqual([]);
});

test("wheel and keys reach every view, but not from a text field", async () => {
  const inSlice = await placeOf(2, [10, 20, 35]);
  await page.mouse.move(...inSlice);
  // Turning the wheel sideways does nothing.
  await page.mouse.wheel(120, 0);
  // The pointer is over view 2 only, yet one step must bring all four views to 0.97.
  await page.mouse.wheel(0, -120);
  // The event of the wheel comes after the call has returned.
  await expect.poll(zoomFactors).toEqual([0.97, 0.97, 0.97, 0.97]);

  await page.keyboard.down("s");
  for (const way of [40, -40]) {
    await drag(inSlice, [inSlice[0], inSlice[1] + way]);
    const [, , axial, other] = await zoomFactors();
    // Dragging down gives 0.97 * 1.05 = 1.0185, and dragging up again 1.0185 * 0.95 = 0.9676. Only
    // the view under the pointer changes.
    expect(axial).toBeCloseTo(0.97 * (way > 0 ? 1.05 : 1.05 * 0.95), 3);
    expect(other).toBe(0.97);
  }
  await page.keyboard.up("s");
  expect(await getPicks()).toEqual([]);
  await drag(inSlice, inSlice);
  expect(await getPicks()).toHaveLength(3);

  // The user goes to another window with the key held, and releases it there.
  await page.keyboard.down("s");
  // Losing the focus must count as releasing the key, so the next drag picks again instead of
  // zooming.
  await page.evaluate(() => window.dispatchEvent(new Event("blur")));
  await drag(inSlice, inSlice);
  expect(await getPicks()).toHaveLength(3);
  await page.keyboard.up("s");

  await page.locator("input").focus();
  // Outside a text field, R would reset the zoom and S would turn the next drag into a zoom.
  await page.keyboard.type("rs");
  expect((await zoomFactors())[0]).toBe(0.97);
  await page.locator("input").blur();
  await page.keyboard.press("r");
  expect(await zoomFactors()).toEqual([1, 1, 1, 1]);
});

test("one finger picks or turns, two zoom, and a tap picks once", async () => {
  const session = await page.context().newCDPSession(page);
  // The index serves as the finger's id, so a finger keeps its identity from call to call. An
  // empty list means that all fingers are lifted.
  const touch = (kind: "touchStart" | "touchMove" | "touchEnd", ...places: [number, number][]) =>
    session.send("Input.dispatchTouchEvent", {
      type: kind,
      touchPoints: places.map(([x, y], id) => ({ x, y, id })),
    });
  const states = async () => (await getPicks()).map(([, , state]) => state);

  const [x, y] = await placeOf(2, [30, 40, 35]);
  await touch("touchStart", [x, y]);
  await touch("touchMove", [x + 20, y]);
  await touch("touchEnd");
  expect(await states()).toEqual([0, 1, 2]);
  await touch("touchStart", [x, y]);
  await touch("touchEnd");
  // Browsers can send mouse events after a tap. The pause gives them time to arrive, and they
  // would show up as extra picks.
  await page.waitForTimeout(400);
  expect(await states()).toEqual([0, 2]);

  await touch("touchStart", [x, y]);
  await touch("touchStart", [x, y], [x + 50, y]);
  for (const spread of [60, 100, 101]) await touch("touchMove", [x, y], [x + spread, y]);
  // Only the first and last distances count: from 50 to 101 pixels gives 50 / 101, about 0.495,
  // whatever lies between.
  expect((await zoomFactors())[2]).toBeCloseTo(50 / 101);
  // One finger stays down and moves on. It must not begin a new pick, so the only states are the
  // press and the release of the first touch.
  await touch("touchEnd", [x, y]);
  await touch("touchMove", [x - 30, y]);
  await touch("touchEnd");
  expect(await states()).toEqual([0, 2]);
});

test("a camera is restored from its record, and removed controls no longer react", async () => {
  const result = await page.evaluate(() => {
    const [{ controls }] = stage.views;
    controls.zoomCamera(0.5);
    controls.target.x += 3;
    controls.camera.position.x += 3;
    const record = controls.serializeCamera();
    controls.reset();
    const afterReset = controls.serializeCamera();
    // The position in this record is unusable, so the whole record must be refused and the camera
    // stay as it was after the reset.
    controls.parseCamera({ ...record, position: { x: "1" } });
    const afterBadRecord = controls.serializeCamera();
    controls.parseCamera(JSON.parse(JSON.stringify(record)));
    return { record, afterReset, afterBadRecord, restored: controls.serializeCamera() };
  });
  expect(result.restored).toEqual(result.record);
  expect(result.afterBadRecord).toEqual(result.afterReset);
  expect(result.afterReset.right).toBeCloseTo(2 * result.record.right);

  const inSlice = await placeOf(2, [10, 20, 35]);
  await page.evaluate(() => stage.views[2].controls.remove());
  await drag(inSlice, inSlice);
  await page.mouse.wheel(0, -120);
  // View 0 goes from 0.5 to 0.5 * 0.97 = 0.485. View 2 stays at 1 without its controls, though the
  // wheel turns right over it.
  await expect.poll(zoomFactors).toEqual([0.485, 0.97, 1, 0.97]);
  expect(await getPicks()).toEqual([]);
});

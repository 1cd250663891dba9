/*
 * Checks the page layout as plain arithmetic, without a DOM: requested sizes go in, and boxes or
 * limited line positions come out. The last test feeds the limits back into the layout, so both
 * must agree on the viewer's smallest width.
 */
import { expect, test } from "vitest";
import { layOutPage, limitDockLine, limitSidebarLine } from "./pagelayout.js";

// In the third row the sidebar is cut to 40% of the page, 800. In the fourth it gets 1000 - 300 -
// 380 = 320, which leaves the viewer exactly its minimum.
test.each([
  { width: 1400, sidebar: 1, viewer: [1, 1099], dock: [1100, 300], side: 1 },
  { width: 1400, sidebar: 315, viewer: [315, 785], dock: [1100, 300], side: 314 },
  { width: 2000, sidebar: 1000, viewer: [800, 900], dock: [1700, 300], side: 799 },
  { width: 1000, sidebar: 370, viewer: [320, 380], dock: [700, 300], side: 319 },
  { width: 768, sidebar: 0, viewer: [1, 467], dock: [468, 300], side: 1 },
])(
  "all parts stand side by side on a page $width pixels wide with a sidebar of $sidebar",
  ({ width, sidebar, viewer, dock, side }) => {
    const layout = layOutPage({ width, height: 800, dock: 300, sidebar });
    expect(layout.isSideBySide).toBe(true);
    expect([layout.viewer.left, layout.viewer.width]).toEqual(viewer);
    expect([layout.dock.left, layout.dock.width]).toEqual(dock);
    expect(layout.sidebar.width).toBe(side);
  },
);

test("with too little room beside dock and sidebar, the viewer stands above them", () => {
  // Here only the page width fails, by one pixel, as 466 pixels would remain for the viewer.
  const narrow = layOutPage({ width: 767, height: 800, dock: 300, sidebar: 0 });
  // Here only 800 - 300 - 315 = 185 pixels would remain.
  const crowded = layOutPage({ width: 800, height: 800, dock: 300, sidebar: 315 });
  for (const { isSideBySide, viewer, dock, sidebar } of [narrow, crowded]) {
    expect(isSideBySide).toBe(false);
    expect(viewer).toEqual({ left: 0, top: 0, width: dock.width, height: 700 });
    expect(dock.top).toBe(710);
    expect(sidebar.top).toBe(dock.top + dock.height + 10);
  }
  expect(narrow.sidebar.width).toBe(1);
  expect(crowded.sidebar.width).toBe(799);
  // A phone held sideways may leave no height at all.
  expect(layOutPage({ width: 600, height: 60, dock: 300, sidebar: 0 }).viewer.height).toBe(1);
});

test("lines can't be dragged so far that the sidebar, dock or viewer gets too narrow", () => {
  expect([0, 300, 900].map((x) => limitSidebarLine(x, 1000, 950))).toEqual([151, 300, 400]);
  expect([0, 800, 990].map((x) => limitDockLine(x, 1000, 200))).toEqual([600, 800, 849]);
});

test("the parts still stand side by side after a line was dragged as far as it goes", () => {
  const width = 900;
  const isSideBySide = (dock: number, sidebar: number) =>
    layOutPage({ width, height: 800, dock, sidebar }).isSideBySide;
  // The limit is min(360, 700 - 380) = 320, so the viewer keeps exactly 380 pixels.
  expect(isSideBySide(200, limitSidebarLine(width, width, width - 200))).toBe(true);
  expect(isSideBySide(width - limitDockLine(0, width, 200), 200)).toBe(true);
});

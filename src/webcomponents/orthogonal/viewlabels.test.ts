import { expect, test } from "vitest";
import { displayModeNames, makeSquare, viewportsOf } from "./displaymodes.js";
import { hasLabels, placeLabels } from "./viewlabels.js";

test.each([
  { width: 1100, height: 810 },
  { width: 1620, height: 810 },
  { width: 1620, height: 510 },
  { width: 3140, height: 1210 },
])("on $width × $height pixels no label stands in the place of another view", (canvas) => {
  const shares = [
    [0, 1],
    [0, 0.5],
    [0.5, 0.5],
  ];
  const strayed = shares.flatMap((share) =>
    displayModeNames.flatMap((name, mode) =>
      viewportsOf(mode, share)
        .slice(0, 3)
        .map((place) => makeSquare(place, canvas))
        .filter((view) => hasLabels(view, canvas))
        .filter((view) => {
          const { xmin, xmax } = placeLabels(view, canvas, 18);
          // Views stand a little apart.
          const gap = 3;
          const { x0, x1 } = view.old;
          return xmin < x0 * canvas.width - gap || xmax > x1 * canvas.width + gap;
        })
        .map(() => `${name} in ${share.join()}`),
    ),
  );
  expect(strayed).toEqual([]);
});

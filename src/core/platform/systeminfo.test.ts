import { expect, it } from "vitest";
import { publicAddress } from "./publicaddress.js";
import { describeBrowser } from "./useragent.js";

it.each([
  ["https://host/viewer.html?image=images/x.nii.gz&overlay=a.nii", "https://host/viewer.html?image=images/x.nii.gz&overlay=a.nii"], // prettier-ignore
  ["https://me:word@host:8000/a/viewer.html#access_token=1", "https://host:8000/a/viewer.html"],
  ["https://host/v.html?image=a.nii&X-Amz-Signature=1&sig=2&API_KEY=3&token=4", "https://host/v.html?image=a.nii"], // prettier-ignore
  ["https://host/?image=https%3A%2F%2Fme%3Aword%40bucket%2Fa.nii%3Fse%3D1%26sig%3D2", "https://host/?image=https%3A%2F%2Fbucket%2Fa.nii"], // prettier-ignore
  ["https://host/a/v.html?image=../b.nii%3Ftoken%3D1", "https://host/a/v.html?image=https%3A%2F%2Fhost%2Fb.nii"], // prettier-ignore
  ["file:///C:/my%20app/viewer.html", "file:///C:/my%20app/viewer.html"],
])("keeps secrets out of %s", (address, expected) => {
  expect(publicAddress(address)).toBe(expected);
});

const [mozilla, webkit] = ["Mozilla/5.0", "AppleWebKit/537.36 (KHTML, like Gecko)"];
it.each([
  [`${mozilla} (Windows NT 10.0; Win64; x64) ${webkit} Chrome/120.0.0.0 Safari/537.36 Edg/120.0.2210.61`, ["Windows", 64, "Edge", "120.0.2210.61"]], // prettier-ignore
  [`${mozilla} (X11; Linux x86_64; rv:121.0) Gecko/20100101 Firefox/121.0`, ["Linux", 64, "Firefox", "121.0"]], // prettier-ignore
  [`${mozilla} (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.1 Safari/605.1.15`, ["macOS", 64, "Safari", "17.1"]], // prettier-ignore
  [`${mozilla} (Linux; Android 10; K) ${webkit} Chrome/120.0.0.0 Mobile Safari/537.36`, ["Android", 32, "Chrome", "120.0.0.0"]], // prettier-ignore
  [`${mozilla} (iPhone; CPU iPhone OS 17_1 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.1 Mobile/15E148 Safari/604.1`, ["iOS", 64, "Safari", "17.1"]], // prettier-ignore
])("understands %s", (userAgent, expected) => {
  const { os, arch, browser, browserversion } = describeBrowser(userAgent);
  expect([os, arch, browser, browserversion]).toEqual(expected);
});

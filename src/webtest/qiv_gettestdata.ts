/** Where the regression checks of this page find their data. */
import { platform } from "#platform";
import { buildSettings } from "../core/buildsettings.js";
import { getScope } from "../coreweb/qiv_webutil.js";
import { findTestData, isNearby } from "./testdataplace.js";

/**
 * Determined once, when this module is loaded, and shared by both functions.
 */
const page = { scope: getScope(), isDesktop: platform.environment === "desktop" };

export function islocal(): boolean {
  return isNearby(page);
}

/**
 * With `display`, the caller puts a "/" after the result; otherwise names are appended to it
 * directly.
 */
export function getbase(forcegithub = false, display = false): string {
  const choice = { isPublic: forcegithub, isDisplay: display };
  return findTestData(page, buildSettings.testData, choice);
}

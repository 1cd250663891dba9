/** The first page needs the look of the others, and none of their elements. */
import * as userpreferences from "../core/qivweb_userpreferences.js";
import * as colormode from "../coreweb/qivweb_css.js";
import "../coreweb/qivweb.css";
import "./index.css";

userpreferences.initialize().catch(() => {});
colormode.setDarkMode((await userpreferences.safeGetItem("darkmode")) !== false);

/** The script that every application page loads. */
import "../export/qivlib.js";

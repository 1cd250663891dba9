/** What every application page runs. */
import "../export/qivlib.js";

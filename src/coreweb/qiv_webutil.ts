/**
 * The toolkit for everything that elements show. Only it knows Bootstrap. Text is given as a
 * string, markup as a template.
 */
import "./qivweb.css";

export { getfontsize } from "../core/fontsize.js";
export { aboutDialog, aboutText } from "./toolkit/about.js";
export {
  announceWork,
  createAlert,
  dismissAlerts,
  withProgress,
  setAlertTop,
  type AlertKind,
} from "./toolkit/alerts.js";
export {
  activateCollapseElement,
  closeCollapseElement,
  createCollapseElement,
  createpanelgroup,
  getCollapseHeading,
  isCollapseElementOpen,
  onCollapseShown,
  unfoldGroup,
} from "./toolkit/collapse.js";
export { contentNode, icon, type Content, type Styles } from "./toolkit/content.js";
export {
  createDragAndCropController,
  createdialog,
  defineElement,
  registerElements,
} from "./toolkit/elements.js";
export { openContextMenu, type ContextMenuEntry } from "./toolkit/contextmenu.js";
export { markup } from "./toolkit/markup.js";
export {
  createDropdownItem,
  createDropdownMenu,
  createLinkItem,
  createMenuItem,
  createTopMenuBarMenu,
  type MenuCallback,
} from "./toolkit/menus.js";
export {
  createPopupModal,
  createmodal,
  showDialog,
  showErrorModal,
  waitForOpenDialogs,
  type DialogButton,
  type DialogOptions,
  type ModalDialog,
} from "./toolkit/modals.js";
export {
  createTimestamp,
  getQueryParameter,
  getScope,
  getWebPageImagePath,
  getWebPageName,
  getWebPageURL,
  inDesktopApp,
  loadJavaScriptModule,
  loadJavaScriptModule as loadScriptModule,
  runAfterAllLoaded,
  setWebPageImagePath,
} from "./toolkit/page.js";
export { openPopover } from "./toolkit/popover.js";
export {
  alertDialog,
  confirmDialog,
  createRadioSelectModalPromise,
  createRenameInputModal,
  promptDialog,
} from "./toolkit/questions.js";
export { onTabShown, showTab } from "./toolkit/tabs.js";
export { createWithTemplate, fixDomTree, getTemplates, getuniqueid } from "./toolkit/templates.js";
export { TreeView, type TreeMove, type TreeNode, type TreeOptions } from "./toolkit/tree.js";
export {
  addtooltip,
  createbutton,
  createbuttonbar,
  createcheckbox,
  creatediv,
  createlabel,
  createradiobuttonset,
  createselect,
  disableDrag,
  enablebutton,
  removeallchildren,
  createForm,
  removedatclose,
  setLimits,
  tooltip,
  type ButtonOptions,
  type WidgetStyle,
} from "./toolkit/widgets.js";

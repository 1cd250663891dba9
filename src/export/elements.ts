/** The classes of the page elements, under the names by which scripts find them. */
export { CollectionElement } from "../webcomponents/qivweb_collectionelement.js";
export { ColormapControllerElement } from "../webcomponents/qivweb_colormapcontrollerelement.js";
export { ConsoleElement } from "../webcomponents/qivweb_consoleelement.js";
export { QivWebDialogElement as DialogElement } from "../webcomponents/qivweb_dialogelement.js";
export { QivWebDragAndDropElement as DragAndDropElement } from "../webcomponents/qivweb_draganddropelement.js";
export { DualViewerApplicationElement } from "../webcomponents/qivweb_dualviewerapplication.js";
export { ViewerApplicationElement as MainViewerApplicationElement } from "../webcomponents/qivweb_mainviewerapplication.js";
export { ModuleManagerElement } from "../webcomponents/qivweb_modulemanagerelement.js";
export { MosaicViewerElement } from "../webcomponents/qivweb_mosaicviewerelement.js";
export { OrthogonalViewerElement } from "../webcomponents/qivweb_orthogonalviewerelement.js";
export { SimpleAlgorithmControllerElement } from "../webcomponents/qivweb_simplealgorithmcontrollerelement.js";
export { SnapshotElement } from "../webcomponents/qivweb_snapshotelement.js";
export { ViewerLayoutElement } from "../webcomponents/qivweb_viewerlayoutelement.js";
export { WebWorkerController as WebWorkerControllerElement } from "../webcomponents/qivweb_webworkercontroller.js";

/** The classes of the page elements, under the names by which scripts find them. */
export { CollectionElement } from "../webcomponents/processing/qivweb_collectionelement.js";
export { ColormapControllerElement } from "../webcomponents/colors/qivweb_colormapcontrollerelement.js";
export { ConnectivityApplicationElement } from "../webcomponents/application/qivweb_connectivityapplication.js";
export { ConnectivityControlElement } from "../webcomponents/connectivity/qivweb_connectivitycontrolelement.js";
export { ConsoleElement } from "../webcomponents/page/qivweb_consoleelement.js";
export { QivWebDialogElement as DialogElement } from "../webcomponents/page/qivweb_dialogelement.js";
export { QivWebDragAndDropElement as DragAndDropElement } from "../webcomponents/page/qivweb_draganddropelement.js";
export { DualViewerApplicationElement } from "../webcomponents/application/qivweb_dualviewerapplication.js";
export { LandmarkControlElement } from "../webcomponents/editing/qivweb_landmarkcontrolelement.js";
export { ViewerApplicationElement as MainViewerApplicationElement } from "../webcomponents/application/qivweb_mainviewerapplication.js";
export { ModuleManagerElement } from "../webcomponents/processing/qivweb_modulemanagerelement.js";
export { MosaicViewerElement } from "../webcomponents/mosaic/qivweb_mosaicviewerelement.js";
export { OrthogonalViewerElement } from "../webcomponents/orthogonal/qivweb_orthogonalviewerelement.js";
export { PaintToolElement } from "../webcomponents/editing/qivweb_painttoolelement.js";
export { SimpleAlgorithmControllerElement } from "../webcomponents/processing/qivweb_simplealgorithmcontrollerelement.js";
export { SnapshotElement } from "../webcomponents/snapshot/qivweb_snapshotelement.js";
export { ViewerLayoutElement } from "../webcomponents/page/qivweb_viewerlayoutelement.js";
export { WebWorkerController as WebWorkerControllerElement } from "../webcomponents/processing/qivweb_webworkercontroller.js";

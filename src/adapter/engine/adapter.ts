import type { ToolStyle } from "@app/model/saved-tools/toolStyle";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { MarkupLayer, SnapModes } from "@app/state/app-store/appState";
import type { VersionTracker } from "@app/state/app-store/fileReading";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import type { BackgroundWork } from "@app/state/engine-access/operations/engine";
import type { NewMarkupOptions } from "@app/state/engine-access/operations/tools";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { ToolSnapHit } from "@quorvel/tools/drawing/base/tool";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { FileAhead } from "../documents/lifecycle/shownFile";
import type { StampPictures } from "../markups/stampPictures";
import type { InnerOperations } from "./innerOperations";
import type { OpenDrawing } from "./openDrawing";
import type { OpenPreview } from "./openPreview";

/**
 * What every module of the adapter gets: all operations, by which the modules reach each other, and the one record of
 * what the adapter knows. A test hands in a record with the few members that its module uses.
 */
export interface Adapter extends MarkupAdapter, InnerOperations {
  readonly state: AdapterState;
}

/** What belongs to no drawing. Facts about one stand on its `Drawing`, or on the `OpenDrawing` while it is in front. */
export interface AdapterState {
  /** The element of the page that drawings are shown in. */
  host: HTMLElement | null;
  /** Made with the first drawing and kept for the page's life. */
  viewer: PdfViewer | null;
  /** The drawing in front. */
  doc: OpenDrawing | null;
  preview: OpenPreview | null;
  /** What the renderer has open for the drawing that is shown next. */
  ahead: FileAhead | null;
  /** Tells whether bytes are still those of the drawing in front. */
  readonly versions: VersionTracker;

  toolId: ToolKind;
  toolStyle: ToolStyle;
  toolOptions: NewMarkupOptions;
  /** The measuring tool has to be made anew once its draft has ended. */
  isToolStale: boolean;
  /** The last polygon, polyline or arc that the person finished. */
  finishedShape: string | null;
  snap: SnapModes;
  lastSnap: ToolSnapHit | null;
  /** The last press that the markup tools used, and when. */
  lastHandledKey: { readonly key: string; readonly time: number } | null;

  /** Changes are being gathered into one step of the history. */
  isOneHistoryStep: boolean;
  /** Work that runs behind the adapter; saves wait for it. */
  readonly background: Map<Promise<void>, BackgroundWork>;

  layers: readonly MarkupLayer[];
  /** The markups that were copied last, whichever drawing they are of. */
  clipboard: readonly Annotation[] | null;
  readonly stampPictures: StampPictures;
  /** The status changes made since the page started, by `statusHistoryKey`: rows tell them from older ones. */
  readonly recordedHistory: Set<string>;
}

import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import type { SavePicture } from "../drawing/savePicture";
import type { ClipboardOperations } from "./operations/clipboard";
import type { EditOperations } from "./operations/edits";
import type { EngineOperations } from "./operations/engine";
import type { ExchangeOperations } from "./operations/exchange";
import type { LabelOperations } from "./operations/labels";
import type { LayerOperations } from "./operations/layers";
import type { LifecycleOperations } from "./operations/lifecycle";
import type { MarkupEngineOperations } from "./operations/markupEngine";
import type { MatchlineOperations } from "./operations/matchlines";
import type { PagePictureOperations } from "./operations/pagePictures";
import type { PageScaleOperations } from "./operations/pageScales";
import type { PagingOperations } from "./operations/paging";
import type { RowOperations } from "./operations/rows";
import type { SavedToolShapeOperations } from "./operations/savedToolShapes";
import type { SavingOperations } from "./operations/saving";
import type { SelectionAndSearchOperations } from "./operations/selectionAndSearch";
import type { StyleOperations } from "./operations/styles";
import type { TakeoffOperations } from "./operations/takeoff";
import type { ToolOperations } from "./operations/tools";

/**
 * The one way from the application to the engine. Its operations speak of the drawing in front; those that need one
 * throw "no drawing is open", and `EngineNotReadyError` where a part of the engine is missing.
 *
 * Each module of the adapter implements one of the interfaces that are joined here.
 */
export interface MarkupAdapter
  extends EngineOperations,
    LifecycleOperations,
    SavingOperations,
    ExchangeOperations,
    LayerOperations,
    RowOperations,
    EditOperations,
    StyleOperations,
    ClipboardOperations,
    MarkupEngineOperations,
    ToolOperations,
    SavedToolShapeOperations,
    LabelOperations,
    PageScaleOperations,
    MatchlineOperations,
    TakeoffOperations,
    PagingOperations,
    SelectionAndSearchOperations,
    PagePictureOperations {}

/** What changes which drawing is in front, or is about none. */
export type FrontOperation =
  | "mount"
  | "unmount"
  | "showDrawing"
  | "openAhead"
  | "prepareDrawing"
  | "dropFirstBytes"
  | "leaveDrawing"
  | "open"
  | "openLazyFile"
  | "close"
  | "openFilePreview"
  | "openPreview";

/** What can be done with one drawing while it is in front. */
export type DrawingEngine = Omit<MarkupAdapter, FrontOperation>;

/** They write a drawing as a picture has it, which may no longer be in front by then. */
type PictureOperation = "savePdfAppend" | "savePdfReport" | "savePdfParts" | "savePlainPdf" | "savedSource";

/** What needs no drawing in front: it changes which one that is, or is told what it is about. */
export type FrontEngine = Pick<MarkupAdapter, FrontOperation | "isHalfDrawn"> & {
  [Name in PictureOperation]: (
    options: Parameters<MarkupAdapter[Name]>[0] & { readonly picture: SavePicture },
  ) => ReturnType<MarkupAdapter[Name]>;
} & { lockBytes(bytes: Uint8Array, lock: DocumentSecurity): Promise<Uint8Array> };

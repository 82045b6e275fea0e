import type { MarkupRow } from "@app/model/markupRow";
import type { Drawing } from "@app/state/drawing/drawing";
import type { MarkupHandles } from "@app/state/engine-access/operations/engine";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { OptionalContentMembership } from "@quorvel/annotations/pdf/optional-content/membership";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { ScaleRegistry } from "@quorvel/measure/scales/scaleRegistry";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import type { SearchHit } from "@quorvel/text/search/searchHit";
import type { PageSearch } from "@quorvel/text/search/text-search/pageSearch";
import type { PageSnapper } from "@quorvel/tools/snapping/pageSnapper";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { OptionalContentConfig } from "@quorvel/viewer/document/renderer/rendererLibrary";
import type { OwnLookPictures } from "./ownLookPictures";
import type { TakeoffController } from "./takeoffController";

/**
 * What exists only while a drawing is in front. Each showing makes a new one: work that comes back late checks that its
 * own is still the one shown. What has to outlive a change of tab stands on the `Drawing`.
 */
export interface OpenDrawing {
  readonly drawing: Drawing;
  readonly backend: PdfDocument;
  /** Null when a part of the engine that it needs is missing. */
  mk: MarkupEngine | null;
  text: PageTextCache | null;
  /** As `text`, without what lies on hidden layers of the PDF; the same cache while none is hidden. */
  seenText: PageTextCache | null;
  search: PageSearch | null;
  /** The hits of the last search, in the order of the text. */
  searchHits: readonly SearchHit[];
  forms: FormModel | null;
  /** Settles once the form fields were read, or could not be. */
  formsRead: Promise<void>;
  /** Null when the file has no layers. */
  oc: Promise<OptionalContentConfig | null>;
  /** Run one after the other when the drawing is left; they also empty its store of listeners. */
  readonly offs: (() => void)[];

  readonly pageScales: Map<PageNumber, DrawingScale>;

  /** Ids of markups that a filter hides, and of those that layers of the PDF hide. */
  hiddenMarkups: ReadonlySet<string>;
  layerHidden: ReadonlySet<string>;
  /** The layers of form widgets and links, by their object. */
  annotationLayers: ReadonlyMap<string, OptionalContentMembership>;
  /** All markups of a page, locked and hidden layers too: the store's own listing before it was filtered. */
  rawOnPage: ((page: PageIndex) => readonly Annotation[]) | null;

  /** Draws imported markups with the appearances that the file has for them. */
  ownLooks: OwnLookPictures | null;
  /** Takes a tool out of the engine again, by its name. */
  readonly registered: Map<string, () => void>;
  /** The number that each count marker showed last, by id. */
  countNumbering: ReadonlyMap<string, number>;
  /** Set while an import runs: rows are published at its end. */
  importHold: boolean;
  /** While pages move: the list as it was before, whose rows stay where a markup only changes its page. */
  pageMoveCarry: PageMoveCarry | null;
  /** A place that others point at. */
  highlight: { readonly page: PageIndex; readonly box: Rect } | null;
  /** The id of the run that the last part was drawn for. */
  lastRun: string | null;
}

export interface PageMoveCarry {
  readonly rows: ReadonlyMap<string, MarkupRow>;
  readonly markups: ReadonlyMap<string, Annotation>;
  /** The ids of those that only change their page. */
  readonly moved: ReadonlySet<string>;
}

/** The markups of a drawing under the person's tools. The store is the drawing's own and outlives the rest. */
export interface MarkupEngine extends MarkupHandles {
  /** Those that measurements and tools use. */
  readonly scales: ScaleRegistry;
  readonly snap: PageSnapper;
  readonly takeoff: TakeoffController;
}

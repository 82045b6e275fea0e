import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import type { RenderRequest, RenderResult } from "../../rendering/planning/renderRequest";
import type { DocumentFile } from "../opening/documentFile";
import type { HeldPages } from "../pdf-document/heldPages";
import type { OptionalContentConfig, RendererDocument, RendererPage } from "../renderer/rendererLibrary";
import type { RenderState } from "./renderState";

/** What drawing a page needs of an open drawing. */
export interface DrawnDocument {
  readonly destroyed: boolean;
  readonly rendererDocument: RendererDocument;
  readonly file: Pick<DocumentFile, "objects" | "whenObjects">;
  readonly cMapUrl?: string;
  /** The layers to show; null for the file's own choice. */
  readonly optionalContentConfig: Promise<OptionalContentConfig> | null;
  /** Of every page. */
  readonly geometry: readonly PageGeometry[];
  readonly held: HeldPages;
  readonly renderState: RenderState;
  /** Null for a blank page. Fails for a page that there isn't, and once the drawing is closed. */
  readPage(page: number): Promise<RendererPage | null>;
}

/** Asks for pictures of a render that takes long. */
export interface RenderProgressOptions {
  /** The time between two of them in milliseconds; 0 for none. */
  readonly everyMs?: number;
  /** The page's thread has nothing else to do. It draws a page sooner than the renderer worker, which has yet to start. */
  readonly isPageIdle?: boolean;
  /** No coarse picture is drawn before that. */
  readonly whenWanted?: Promise<void>;
  /** Gets a canvas of its own each time, to free when it has no more use for it. */
  readonly onPartial: (result: RenderResult) => void;
  /** Asked before each picture. */
  readonly wantsPartial?: (request: RenderRequest) => boolean;
}

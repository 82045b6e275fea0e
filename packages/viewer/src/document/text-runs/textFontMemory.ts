import type { RendererPage } from "../renderer/rendererLibrary";
import type { FontMetrics } from "../textRun";
import type { FontWidths } from "./glyphWidths";

/** What an open drawing remembers of the fonts of its text, by the renderer's font ids. */
export class TextFontMemory {
  /** Null for a font that doesn't tell how far it reaches. */
  readonly metrics = new Map<string, FontMetrics | null>();
  readonly widths = new Map<string, FontWidths>();
  /** One for each page whose text was asked for; they follow their page when pages are moved. */
  readonly fontLoads = new WeakMap<RendererPage, Promise<void>>();
}

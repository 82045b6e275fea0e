import type { OptionalContentConfig, RendererDocument } from "../renderer/rendererLibrary";

interface LayeredDocument {
  readonly rendererDocument: RendererDocument;
  readonly optionalContentConfig: Promise<OptionalContentConfig> | null;
}

/** The layers as the drawing shows them: by the file's own choice where nobody has read or switched them. */
export function shownLayers(document: LayeredDocument): Promise<OptionalContentConfig> {
  return document.optionalContentConfig ?? document.rendererDocument.getOptionalContentConfig();
}

/** What reads the layers of a file from its own objects: fetched after the first picture. */
export { layerFactsOf } from "@quorvel/editing/pages/layers/list-and-import/layerFacts";
export { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
export { widgetLayerMemberships } from "./widgetLayers";

/**
 * What shows in the header and in the tool rows, but whose code stands elsewhere. What only shows after a drawing is open
 * comes `later`.
 */
import type { ToolOptionProps } from "@app/measure/tool-options/optionParts";
import { later } from "@app/ui/shell/frame/later";

// In the header

/** Starts a comparison, or closes the one that is running. */
export { CompareButton } from "@app/search/compare/view/CompareButton";
/** Who works on the drawing at the same time. */
export const SessionChip = later(async () => (await import("@app/collab/session/view/SessionChip")).SessionChip);
/** How a live session keeps the drawing in front; null outside one. */
export { useIsInSession, useLiveSaving } from "@app/collab/session/client/forPanels";
/** Ends the comparison that is running. */
export { closeCompare } from "@app/search/compare/comparison/closeCompare";

// In the tool rows. Each decides itself whether it shows, and then begins with a `<i className="divider" />`.

/** Whether some page has areas with coordinates: without them there are no points to read. */
export { useHasGeoAreas } from "@app/measure/geo/geoStore";
/** Opens under its button, beside "Quantities". */
export const LegendPopup = later(async () => (await import("@app/ui/panels/measure-row/LegendPopup")).LegendPopup);
export const ScaleControl = later(
  async () => (await import("@app/measure/scale/scale-control/ScaleControl")).ScaleControl,
);
export const MeasureToolOptions = later<ToolOptionProps>(
  async () => (await import("@app/measure/tool-options/MeasureToolOptions")).MeasureToolOptions,
);
export const MarkupPropertyBar = later(
  async () => (await import("@app/ui/panels/style/property-bar/MarkupPropertyBar")).MarkupPropertyBar,
);
export const RedactionToolbar = later(
  async () => (await import("@app/ui/page-content/redaction-panel/RedactionToolbar")).RedactionToolbar,
);
export const FormsToolbar = later(async () => (await import("@app/forms/design/FormsToolbar")).FormsToolbar);
export const FillAndSignBar = later(async () => (await import("@app/forms/filling/FillAndSignBar")).FillAndSignBar);

// The style panel shows while there is something to style.
export { noteMissingTarget, refreshStyleContext, useStyleTarget } from "@app/ui/panels/style/properties/styleTarget";

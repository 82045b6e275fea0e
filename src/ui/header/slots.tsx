/** What shows in the header and in the tool rows only after a drawing is open. Its code stands elsewhere and comes `later`. */
import type { ToolOptionProps } from "@app/measure/tool-options/optionParts";
import { later } from "@app/widgets/late-views/later";

// In the header

/** Who works on the drawing at the same time. */
export const SessionChip = later(async () => (await import("@app/collab/session/view/SessionChip")).SessionChip);

// In the tool rows. Each decides itself whether it shows, and then begins with a `<i className="divider" />`.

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

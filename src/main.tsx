import { setDefaultDisplayUnit } from "@quorvel/annotations/measuring/quantities";
import { unitSystemOf } from "@quorvel/annotations/model/operations";
import { setTextMeasurer } from "@quorvel/fonts/measuring/text-width";
import { canvasTextMeasurer } from "@quorvel/viewer/painting";

setTextMeasurer(canvasTextMeasurer());
setDefaultDisplayUnit(unitSystemOf);

// "?frame" shows the new frame of the application, and "?frame=samples/sample-plan.pdf" a drawing in it.
const frame = new URLSearchParams(location.search).get("frame");
if (frame === null) void import("./firstPage/startFirstPage").then(({ startFirstPage }) => startFirstPage());
else void import("./firstPage/startFrame").then(({ startFrame }) => startFrame(frame));

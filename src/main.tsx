import { setDefaultDisplayUnit } from "@quorvel/annotations/measuring/quantities";
import { unitSystemOf } from "@quorvel/annotations/model/operations";
import { setTextMeasurer } from "@quorvel/fonts/measuring/text-width";
import { canvasTextMeasurer } from "@quorvel/viewer/painting";
import { createRoot } from "react-dom/client";
import { FirstPage } from "./firstPage/FirstPage";
import { firstDrawing } from "./firstPage/firstDrawing";
import { loadFontFaces } from "./ui/shell/start/fontFaces";

void loadFontFaces();
setTextMeasurer(canvasTextMeasurer());
setDefaultDisplayUnit(unitSystemOf);
createRoot(document.getElementById("root")!).render(<FirstPage drawing={firstDrawing()} />);

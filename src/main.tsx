import { setDefaultDisplayUnit } from "@quorvel/annotations/measuring/quantities";
import { unitSystemOf } from "@quorvel/annotations/model/operations";
import { setTextMeasurer } from "@quorvel/fonts/measuring/text-width";
import { canvasTextMeasurer } from "@quorvel/viewer/painting";
import { createRoot } from "react-dom/client";
import { FirstPage } from "./firstPage/FirstPage";
import { followDrawings } from "./firstPage/firstDrawing";
import { loadFontFaces } from "./ui/shell/start/fontFaces";

void loadFontFaces();
setTextMeasurer(canvasTextMeasurer());
setDefaultDisplayUnit(unitSystemOf);
const root = createRoot(document.getElementById("root")!);
followDrawings((drawing) => root.render(<FirstPage drawing={drawing} />));

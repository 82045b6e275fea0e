import { createRoot } from "react-dom/client";
import { FirstPage } from "./firstPage/FirstPage";
import { firstDrawing } from "./firstPage/firstDrawing";

createRoot(document.getElementById("root")!).render(<FirstPage drawing={firstDrawing()} />);

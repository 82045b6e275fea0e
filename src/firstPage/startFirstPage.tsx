/*
 * Starts loading the fonts without waiting for them, then renders the page again for each drawing
 * that followDrawings reports.
 */
import { createRoot } from "react-dom/client";
import { loadFontFaces } from "../ui/shell/start/fontFaces";
import { FirstPage } from "./FirstPage";
import { followDrawings } from "./firstDrawing";

export function startFirstPage(): void {
  void loadFontFaces();
  const root = createRoot(document.getElementById("root")!);
  followDrawings((drawing) => root.render(<FirstPage drawing={drawing} />));
}

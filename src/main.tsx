import { askForDrawings } from "@app/desktop/firstDrawings";
import { servedDrawing } from "@app/ui/shell/start/servedDrawing";
import { useSharedPdfWorker } from "@quorvel/viewer/document/opening/spareWorker";
import { loadRenderer } from "@quorvel/viewer/document/renderer/library";

// The drawing is on its way, and what draws it starts, while the application's own code is still being read.
if (window.quorvelDesktop) {
  askForDrawings(window.quorvelDesktop);
  import("@app/desktop/host").catch(() => {}); // whoever opens the drawings asks again
} else fetchEarly(servedDrawing());
loadRenderer().then(useSharedPdfWorker, () => {}); // the first drawing tells what is wrong
void import("./ui/shell/start/startPage").then(({ startPage }) => startPage());

/** The browser keeps it for whoever asks for it next. */
function fetchEarly(href: string | null): void {
  if (!href) return;
  const link = document.createElement("link");
  document.head.append(Object.assign(link, { rel: "preload", as: "fetch", crossOrigin: "anonymous", href }));
}

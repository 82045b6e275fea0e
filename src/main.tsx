import { askForDrawings } from "@app/desktop/firstDrawings";
import { servedDrawing } from "@app/ui/shell/start/servedDrawing";
import { startFirstWorker } from "@quorvel/viewer/document/opening/spareWorker";
import { loadRenderer } from "@quorvel/viewer/document/renderer/library";

/** The application's code keeps this thread busy, which the workers need now and then until they can draw by themselves. */
const MOST_WAIT_MS = 120;

// The drawing is on its way, and what opens and draws it starts, before the application's own code is read. Whatever
// fails here is tried again by the first drawing, which tells what is wrong.
const useFirstWorker = startFirstWorker();
const renderer = loadRenderer();
const opener = import("@app/adapter/documents/lifecycle/bytesAhead");
const canOpen = renderer.then(useFirstWorker).then(() => opener);
canOpen.catch(() => {});
const desktop = window.quorvelDesktop;
const isDrawing = new Promise<void>((resolve) => {
  if (!desktop?.opensDrawing) resolve();
  if (!desktop) return;
  askForDrawings(desktop, ({ bytes, name }) => {
    canOpen.then(({ openFirstBytes }) => openFirstBytes(bytes, name)).then(resolve, () => resolve());
  });
});
if (!desktop) fetchEarly(servedDrawing());
void Promise.allSettled([renderer, opener])
  .then(() => Promise.race([isDrawing, new Promise((resolve) => setTimeout(resolve, MOST_WAIT_MS))]))
  .then(startApplication);

async function startApplication(): Promise<void> {
  if (desktop) import("@app/desktop/host").catch(() => {});
  const { startPage } = await import("./ui/shell/start/startPage");
  startPage();
}

/** The browser keeps it for whoever asks for it next. */
function fetchEarly(href: string | null): void {
  if (!href) return;
  const link = document.createElement("link");
  document.head.append(Object.assign(link, { rel: "preload", as: "fetch", crossOrigin: "anonymous", href }));
}

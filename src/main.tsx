import { useSharedPdfWorker } from "@quorvel/viewer/document/opening/spareWorker";
import { loadRenderer } from "@quorvel/viewer/document/renderer/library";

// What draws the sheets starts while the application's own code is still being read.
loadRenderer().then(useSharedPdfWorker, () => {}); // the first drawing tells what is wrong
void import("./ui/shell/start/startPage").then(({ startPage }) => startPage());

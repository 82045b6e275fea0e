import { startIndexWorker } from "@quorvel/tools/snapping/backgroundIndex";
import type { PageSnapper } from "@quorvel/tools/snapping/pageSnapper";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { Adapter } from "../engine/adapter";

/** A page that is only passed needs no snapping. */
export const REST_MS = 400;

/** Readies snapping where the person stays: with a tool in hand, the first click already needs it. The answer ends that. */
export function snapAtRest(adapter: Pick<Adapter, "anySnap">, viewer: PdfViewer, snapper: PageSnapper): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOver = false;
  const wait = () => {
    clearTimeout(timer);
    if (isOver) return;
    if (adapter.anySnap()) startIndexWorker();
    timer = setTimeout(() => adapter.anySnap() && void snapper.preload(viewer.currentPage), REST_MS);
  };
  void viewer.whenFirstPainted.then(wait);
  const stopFollowing = viewer.events.on("page-changed", wait);
  return () => {
    isOver = true;
    clearTimeout(timer);
    stopFollowing();
  };
}

import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { Adapter } from "../../engine/adapter";
import type { InnerPagePictureOperations } from "../../engine/innerOperations";
import { PageFlusher } from "./pageFlusher";

/** How often what a page's thumbnail shows has changed; pages that never did are missing. */
const versions = new Store<{ readonly byPage: ReadonlyMap<PageNumber, number> }>({ byPage: new Map() });

const flusher = new PageFlusher((pages) => {
  const { byPage } = versions.get();
  versions.set({ byPage: new Map([...byPage, ...pages.map((page) => [page, (byPage.get(page) ?? 0) + 1] as const)]) });
});

/** Another number whenever the page's thumbnail has to be drawn anew. */
export function thumbVersion(page: PageNumber): number {
  return versions.get().byPage.get(page) ?? 0;
}

export function useThumbVersion(page: PageNumber): number {
  return useStore(versions, () => thumbVersion(page));
}

export function thumbMarkOperations({ state }: Pick<Adapter, "state">): InnerPagePictureOperations {
  return {
    markThumbs: (pages) => flusher.mark(pages),
    markAllThumbs() {
      const count = state.doc?.backend.pageCount ?? 0;
      flusher.mark(Array.from({ length: count }, (_, index) => index + 1));
    },
    cancelThumbMarks: () => flusher.cancel(),
  };
}

import { useHubStore } from "@app/state/hubStore";
import { useEffect, useState } from "react";
import type { LibraryItem } from "../../library/store/libraryItems";
import { library } from "../../library/store/opened";
import { listsAtOpening } from "./homeLists";

/** The files of the library that were opened last. Undefined until they are read, and null when that failed. */
export function useRecentItems(
  most: number,
  onFailure: (error: unknown) => void,
): readonly LibraryItem[] | null | undefined {
  const [items, setItems] = useState<readonly LibraryItem[] | null | undefined>(() =>
    listsAtOpening()?.recent.slice(0, most),
  );
  const isReady = useHubStore(({ ready }) => ready);
  const version = useHubStore((hub) => hub.version);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version tells that the library has changed
  useEffect(() => {
    if (!isReady) return;
    let isCurrent = true;
    const failed = (error: unknown) => {
      onFailure(error);
      return null;
    };
    library()
      .recent(most)
      .catch(failed)
      .then((found) => isCurrent && setItems(found));
    return () => {
      isCurrent = false;
    };
  }, [isReady, version, most]);
  return items;
}

import type { RecentFile } from "@quorvel/core/bridge/files";
import { useEffect } from "react";
import { Store } from "./store";
import { useStore } from "./useStore";

const recent = new Store<{ readonly files: readonly RecentFile[] }>({ files: [] });
let isFollowing = false;

/** The desktop application keeps the list, and takes no listener away again: one follows it for all. */
function follow(): void {
  const desktop = window.quorvelDesktop;
  if (isFollowing || !desktop) return;
  isFollowing = true;
  const show = (files: readonly RecentFile[]) => recent.set({ files });
  desktop.recentFiles().then(show, (error) => console.error("The recent files could not be listed:", error));
  desktop.onRecent(show);
}

/** The drawings that were opened last; none in a browser. */
export function useRecentFiles(): readonly RecentFile[] {
  useEffect(follow, []);
  return useStore(recent, ({ files }) => files);
}

import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import { keptText } from "@app/model/keptSetting";
import { appStore } from "@app/state/app-store/appStore";
import { onColumnDefsSet, setColumnDefsSource } from "@app/state/panel-stores/columnDefs";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { Store } from "@app/state/store";
import { subscribeTheme } from "@app/state/theme/themeStore";
import { useStore } from "@app/state/useStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { useSyncExternalStore } from "react";
import { looksTheSame, readLayout } from "./layout";
import {
  activeProfile,
  DEFAULT_ID,
  type ProfileBook,
  readStoredBook,
  storedBookText,
  updateProfile,
} from "./profileBook";
import { applyLayout, shownLayout } from "./screenLayout";

const kept = keptText("quorvel-markup.profiles", readStoredBook, storedBookText);

class ProfileStore extends Store<ProfileBook> {
  /** For changes by the person: they are stored. False when the browser has no room for them. */
  keep(book: ProfileBook): boolean {
    this.replace(book);
    return kept.set(book);
  }
}

export const profileStore = new ProfileStore(kept.get());

/** Each window goes on with the profile that it shows. */
kept.onSetElsewhere((book) => {
  const { active } = profileStore.get();
  profileStore.set(book.profiles.some(({ id }) => id === active) ? { ...book, active } : book);
});

/** The markup list's own columns follow the active profile, and changes of them go into it. */
export function installProfileColumns(): void {
  setColumnDefsSource(() => {
    const { id, layout } = activeProfile(profileStore.get());
    return layout.columns ?? (id === DEFAULT_ID ? null : EMPTY_COLUMN_STORE);
  });
  onColumnDefsSet((columns) => {
    const book = profileStore.get();
    const { id, layout } = activeProfile(book);
    const changed = id === DEFAULT_ID ? null : readLayout({ ...layout, columns });
    if (changed) profileStore.keep(updateProfile(book, id, changed).book);
  });
}

/** Arranges the window as a profile says. */
export function switchProfile(id: string): void {
  const book = profileStore.get();
  const profile = book.profiles.find((known) => known.id === id);
  if (!profile) return;
  applyLayout(profile.layout);
  profileStore.keep({ ...profileStore.get(), active: id });
}

export function useProfiles(): ProfileBook {
  return useStore(profileStore, (book) => book);
}

/** Whether the window no longer looks as the active profile says. */
export function useLayoutModified(): boolean {
  return useSyncExternalStore(subscribeToLayout, isLayoutModified);
}

const isLayoutModified = () => !looksTheSame(activeProfile(profileStore.get()).layout, shownLayout());

function subscribeToLayout(listener: () => void): () => void {
  const offs = [appStore, viewerStore, pagePanelStore, profileStore].map((store) => store.subscribe(listener));
  offs.push(subscribeTheme(listener));
  return () => {
    for (const off of offs) off();
  };
}

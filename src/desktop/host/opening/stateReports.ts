/*
 * Condenses the open tabs, the page in front and unfinished work into one plain object for the
 * shell. reportState sends it at once, while followState listens to the stores and sends it only
 * when its JSON text differs from the one it sent last. followState keeps that text to itself, so
 * it may repeat what reportState has just sent.
 */
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { unfinishedWorkStore } from "@app/state/unfinishedWork";
import type { TabList } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import type { ShellState } from "@quorvel/core/bridge/shell";

const PAGE_REPORT_MS = 500;

/** What the shell shows in the window's title, and asks about before the window closes. */
function desktopStateReport({ tabs, active }: TabList): ShellState {
  const shown = tabs.find(({ id }) => id === active);
  const unsaved = tabs.filter(({ dirty }) => dirty);
  const unread = tabs.filter((tab) => tab !== shown && tab.drawing.ownMarkups === "unread");
  const namesOf = (some: TabList["tabs"]) => some.map(({ name }) => name);
  // A drawing without a token adds nothing, so these lists can be shorter than the lists of names.
  const tokensOf = (some: TabList["tabs"]) => some.flatMap(({ drawing }) => drawing.token ?? []);
  // Drawings whose bytes are held here are left out, and so are those without a token or a known
  // file state.
  const readByParts = tabs.flatMap(({ drawing: { bytes, token, seen } }) =>
    bytes || !token || !seen ? [] : [{ token, digest: seen.digest }],
  );
  return {
    active: shown?.name ?? "",
    dirty: shown?.dirty ?? false,
    unsaved: namesOf(unsaved),
    unfinished: unfinishedWork(),
    files: {
      open: tabs.flatMap(({ drawing }) =>
        drawing.token
          ? [{ token: drawing.token, page: frontDrawing() === drawing ? appStore.get().page : drawing.page }]
          : [],
      ),
      active: tokensOf(shown ? [shown] : []),
      unsaved: tokensOf(unsaved),
      unread: tokensOf(unread),
    },
    ...(readByParts.length > 0 && { readByParts }),
  };
}

/** A change of the pages, too: the drawing counts as unsaved only once it is made. */
function unfinishedWork(): string[] {
  const { sentences } = unfinishedWorkStore.get();
  const { busy } = pagePanelStore.get();
  // The set tells equal sentences once.
  return [...new Set(busy === null ? sentences : [...sentences, `${busy} is not finished.`])];
}

export function reportState(desktop: QuorvelDesktop): void {
  desktop.reportState(desktopStateReport(viewerStore.get().tabs));
}

/** Reports each change of what the shell can see. */
export function followState(desktop: QuorvelDesktop): void {
  let told = "";
  const report = () => {
    const state = desktopStateReport(viewerStore.get().tabs);
    const text = JSON.stringify(state);
    if (text === told) return;
    told = text;
    desktop.reportState(state);
  };
  viewerStore.subscribe(report);
  unfinishedWorkStore.subscribe(report);
  let { page } = appStore.get();
  let soon: ReturnType<typeof setTimeout> | undefined;
  appStore.subscribe(() => {
    // A change that leaves the page as it is must not put off a report that is waiting.
    if (appStore.get().page === page) return;
    ({ page } = appStore.get());
    // Another page starts the wait again: changes at 0, 200 and 400 ms give one report at 900 ms.
    clearTimeout(soon);
    soon = setTimeout(report, PAGE_REPORT_MS); // not for each sheet that people scroll past
  });
  report();
}

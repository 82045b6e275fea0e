import { drawingSetStore } from "@app/commands/drawing-set/open-set/openSet";
import { designStore } from "@app/forms/design/designStore";
import { commentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { appStore } from "@app/state/app-store/appStore";
import { canBeHeld } from "@app/state/app-store/fileReading";
import { frontDrawing } from "@app/state/drawing/front";
import { sessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { isFrontShared } from "@app/state/reviewFolder";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { useSyncExternalStore } from "react";

/** What decides which commands can be used now, and which are on. */
export type CommandFacts = ReturnType<typeof readFacts>;

const NO_FILE = { size: 0 };

function readFacts() {
  const { doc, layout, selection } = appStore.get();
  const design = designStore.get();
  const session = sessionPermissions.get().inFront;
  return {
    phase: doc.phase,
    pageCount: doc.pages.length,
    isTooBig: !canBeHeld(frontDrawing()?.file ?? NO_FILE),
    layout,
    isComparing: viewerStore.get().compare !== null,
    hasMarkups: selection.length > 0,
    hasText: viewerStore.get().textSelection !== null,
    /** Those of a form that is being designed. */
    hasFields: design.isEditing && design.selected.length > 0,
    hidesMarkups: commentPanelStore.get().hideAll,
    /** Others work on the drawing in its shared folder, too. */
    isShared: isFrontShared(),
    /** What the owner of a live session allows. */
    mayCopy: session?.saveCopy ?? true,
    mayPrint: session?.print ?? true,
    isSetOpen: drawingSetStore.get().set !== null,
    /** While pages are being changed. */
    isBusy: pagePanelStore.get().busy !== null,
  };
}

const stores = [
  ...[appStore, viewerStore, designStore, commentPanelStore],
  ...[sessionPermissions, drawingSetStore, pagePanelStore],
];

let known: CommandFacts | null = null;

/** The same record until one of them changes. */
function commandFacts(): CommandFacts {
  const now = readFacts();
  const names = Object.keys(now) as (keyof CommandFacts)[];
  if (!known || names.some((name) => now[name] !== known![name])) known = now;
  return known;
}

function subscribe(listener: () => void): () => void {
  const stops = stores.map((store) => store.subscribe(listener));
  return () => {
    for (const stop of stops) stop();
  };
}

export function useCommandFacts(): CommandFacts {
  return useSyncExternalStore(subscribe, commandFacts);
}

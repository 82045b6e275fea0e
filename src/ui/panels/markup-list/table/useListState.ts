/*
 * Keeps the list's settings in React state and stores each change as it is made. Sort and filters
 * are loaded and stored by drawing name, the view and the group levels without one. The contents
 * are worked out from a request by one work object that lasts as long as the component.
 */
import { type ListContents, type ListRequest, listContents, NO_CONTENTS } from "@app/markuplist/table-model/contents";
import { LatestWork } from "@app/markuplist/table-model/steps";
import {
  FIRST_LIST_STATE,
  loadGroupLevels,
  loadListState,
  loadListView,
  type MarkupListState,
  type MarkupListView,
  storeGroupLevels,
  storeListState,
  storeListView,
} from "@app/markuplist/table-model/storedList";
import type { GroupField } from "@app/markuplist/table-model/tableGroups";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useEffect, useLayoutEffect, useState } from "react";

/** How the list of the drawing in front is sorted and filtered: each drawing's own is kept under its name. */
export function useListState(): [MarkupListState, (change: Partial<MarkupListState>) => void] {
  const name = useAppStore(({ doc }) => doc.name);
  const [kept, setKept] = useState({ name: "", state: FIRST_LIST_STATE });
  let { state } = kept;
  // Set while rendering, so React starts over before it paints and the former drawing's filters
  // don't show. The name now matches, which ends the repetition.
  if (kept.name !== name) {
    state = loadListState(name);
    setKept({ name, state });
  }
  return [
    state,
    (change) => {
      // Built on the state of this render, so changes that belong together go in one call, as sort
      // and customSort do.
      const next = { ...state, ...change };
      setKept({ name, state: next });
      storeListState(name, next);
    },
  ];
}

export function useListView(): [MarkupListView, (view: MarkupListView) => void] {
  const [view, setView] = useState(loadListView);
  return [
    view,
    (next) => {
      setView(next);
      storeListView(next);
    },
  ];
}

export function useGroupLevels(): [readonly GroupField[], (levels: readonly GroupField[]) => void] {
  const [levels, setLevels] = useState(loadGroupLevels);
  return [
    levels,
    (next) => {
      setLevels(next);
      storeGroupLevels(next);
    },
  ];
}

/** What the list shows for the latest request. A long list takes some frames, and shows the former contents meanwhile. */
export function useListContents(request: ListRequest): ListContents {
  const [contents, setContents] = useState(NO_CONTENTS);
  // Made once. The former contents live in its closure, so their rows reach the next run without a
  // new work object.
  const [work] = useState(() => {
    let before = NO_CONTENTS;
    return new LatestWork(
      (asked: ListRequest) => listContents(asked, before.rows),
      (done: ListContents) => {
        before = done;
        setContents(done);
      },
    );
  });
  // Taken apart so that a new request object with the same fields doesn't ask again.
  const { markups, filter, customFilters, sort, customSort, defs, levels } = request;
  useLayoutEffect(
    () => work.ask({ markups, filter, customFilters, sort, customSort, defs, levels }),
    [work, markups, filter, customFilters, sort, customSort, defs, levels],
  );
  useEffect(() => () => work.stop(), [work]);
  return contents;
}

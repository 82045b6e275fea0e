import { useHubStore } from "@app/state/hubStore";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useRef, useState } from "react";
import { listsAtOpening, TOP_FOLDER } from "../shared/homeLists";
import { type FolderContents, type FolderQuery, readFolder } from "./readFolder";

/** Rows that say what they said before stay the same records, so that they aren't drawn again. */
function withSameRows(contents: FolderContents, before: FolderContents | null): FolderContents {
  const known = new Map(before?.rows.map((row) => [JSON.stringify(row), row]));
  return { ...contents, rows: contents.rows.map((row) => known.get(JSON.stringify(row)) ?? row) };
}

interface FolderState {
  /** Null until it was read for the first time. */
  readonly contents: FolderContents | null;
  readonly error: string | null;
}

/** Follows the library. What was there stays in view until the new contents are. */
export function useFolder({ project, folder, search, sort, descending }: FolderQuery): FolderState {
  const [state, setState] = useState<FolderState>(() => {
    const isTop = !project && !folder && !search && sort === TOP_FOLDER.sort && descending === TOP_FOLDER.descending;
    return { contents: (isTop && listsAtOpening()?.documents) || null, error: null };
  });
  const version = useHubStore((hub) => hub.version);
  const email = useHubStore(({ profile }) => profile.email);
  const reading = useRef<Promise<void>>(Promise.resolve());
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version tells that the library has changed
  useEffect(() => {
    let isCurrent = true;
    const read = async () => {
      if (!isCurrent) return; // many changes in a row are read once
      try {
        const contents = await readFolder({ project, folder, search, sort, descending }, email);
        if (isCurrent) setState((before) => ({ contents: withSameRows(contents, before.contents), error: null }));
      } catch (error) {
        if (isCurrent) setState({ contents: null, error: messageOf(error) });
      }
    };
    reading.current = reading.current.then(read);
    return () => {
      isCurrent = false;
    };
  }, [project, folder, search, sort, descending, email, version]);
  return state;
}

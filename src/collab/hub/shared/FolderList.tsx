/*
 * Shows one level of a folder tree and lets people go down or back up in it. The path belongs to
 * the parent: each click only hands a new path to `onPath`, and the last folder of the path that
 * comes back decides what is loaded. What was found, or why that failed, is kept here and dropped
 * at each move.
 */
import "./folders.css";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { Icon } from "@app/widgets/Icon";
import { Notice } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useState } from "react";
import { PathBar } from "./PathBar";

interface Folder {
  readonly id: string;
  readonly name: string;
}

interface FolderListProps {
  readonly label: string;
  /** The folders that were entered, from the top down. */
  readonly path: readonly Folder[];
  readonly onPath: (path: readonly Folder[]) => void;
  /** Another function when it lists another place. */
  readonly list: (folderId: string | null) => Promise<readonly Folder[]>;
}

/** Chooses a folder by going into it. */
export function FolderList({ label, path, onPath, list }: FolderListProps) {
  const [folders, setFolders] = useState<readonly Folder[] | null>(null);
  const [error, setError] = useState<string | null>(null);
  // Null stands for the top, where no folder was entered yet.
  const here = path.at(-1)?.id ?? null;
  useEffect(() => {
    // Each run of the effect has its own flag. Without it, a slow answer for a folder that was
    // left could replace the list of the one entered after it.
    let isCurrent = true;
    setFolders(null);
    setError(null);
    list(here).then(
      (found) => isCurrent && setFolders(found),
      (failure: unknown) => isCurrent && setError(messageOf(failure)),
    );
    return () => {
      isCurrent = false;
    };
  }, [list, here]);
  // Each step cuts the path to its own depth. With the path A, B the steps are Top, A, B: Top
  // gives an empty path, and A, at depth 1, gives just A.
  const steps = [{ id: "", name: "Top" }, ...path].map(({ id, name }, depth) => ({
    key: id,
    name,
    go: () => onPath(path.slice(0, depth)),
  }));
  return (
    <div className="folder-list">
      <PathBar label={label} steps={steps} />
      {error && <Notice tone="error" text={error} />}
      <div className="folders">
        {folders?.map((folder) => (
          <button
            key={folder.id}
            type="button"
            className="list-row"
            onClick={onFirstClick(() => onPath([...path, folder]))}
          >
            <Icon name="open" />
            <span className="cut">{folder.name}</span>
          </button>
        ))}
        {folders?.length === 0 && <p className="quiet">No folders here.</p>}
        {!folders && !error && <p className="quiet">Loading...</p>}
      </div>
    </div>
  );
}

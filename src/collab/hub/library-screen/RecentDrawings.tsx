/*
 * Lists up to five drawings to open again with one click. The desktop app takes them from its
 * recent files; a browser joins the drafts kept after a crash with the recent library items. Both
 * ways end in the same plain rows of key, name, note and `open`, so `RecentRows` needs to know
 * nothing of where a drawing comes from.
 */
import "./recentDrawings.css";
import { openKeptFile } from "@app/drawings/drafts/keptFiles";
import { useRecentFiles } from "@app/state/recentFiles";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { Icon } from "@app/widgets/Icon";
import { openFromLibrary } from "../../library/store/openingDrawings";
import { tellFailure } from "../../tellFailure";
import { whenText } from "../../whenText";
import { useKeptFiles } from "../shared/useKeptFiles";
import { useRecentItems } from "../shared/useRecentItems";

/**
 * Limits both what is asked of the library and what is drawn, kept drafts included.
 */
const MOST = 5;

/** The last drawings, for the screen that shows while none is open: files of this computer, in a browser those of the library. */
export function RecentDrawings() {
  return window.quorvelDesktop ? <RecentFiles /> : <RecentItems />;
}

function RecentFiles() {
  const open = (key: string) => window.quorvelDesktop?.openRecent(key);
  const rows = useRecentFiles().map(({ key, name, folder }) => ({ key, name, note: folder, open: () => open(key) }));
  return <RecentRows rows={rows} />;
}

function RecentItems() {
  const items = useRecentItems(MOST, (error) => console.warn("The recent drawings can't be listed:", error));
  const { files } = useKeptFiles();
  // A library file with a kept draft is left out of the recent items, so it is not listed twice;
  // the draft is the one that holds the unsaved markups.
  const keptItems = new Set(files.map(({ libraryFile }) => libraryFile));
  // `items` may not be there yet; the kept drafts are shown without waiting for it.
  const rows = items?.flatMap((item) =>
    keptItems.has(item.id)
      ? []
      : {
          key: item.id,
          name: item.name,
          note: whenText(item.opened),
          open: () => tellFailure(openFromLibrary(item)),
        },
  );
  // After a crash only this browser has them.
  const kept = files.map(({ id, name }) => ({
    key: id,
    name,
    note: "Unsaved markups kept",
    open: () => tellFailure(openKeptFile(id)),
  }));
  // Kept drafts go first because `RecentRows` cuts the end off: with two drafts and five recent
  // items, both drafts and three items are shown.
  return <RecentRows rows={[...kept, ...(rows ?? [])]} />;
}

interface RecentRow {
  readonly key: string;
  readonly name: string;
  readonly note: string;
  readonly open: () => void;
}

function RecentRows({ rows }: { readonly rows: readonly RecentRow[] }) {
  // With nothing to list, the heading is left out as well.
  if (rows.length === 0) return null;
  return (
    <section className="recent-drawings" aria-label="Recent drawings">
      <h2>Recent drawings</h2>
      {rows.slice(0, MOST).map((row) => (
        <button key={row.key} type="button" className="list-row" title={row.name} onClick={onFirstClick(row.open)}>
          <Icon name="file" />
          <span className="cut">{row.name}</span>
          <span className="quiet cut">{row.note}</span>
        </button>
      ))}
    </section>
  );
}

import "./recentDrawings.css";
import { useHubStore } from "@app/adapter/models/hubStore";
import { useRecentFiles } from "@app/state/recentFiles";
import { Icon } from "@app/widgets/icon";
import { opensOnce } from "@app/widgets/table";
import { useEffect, useState } from "react";
import { type LibraryItem, library, openFromLibrary } from "../../library/store";
import { tellFailure } from "../../tellFailure";
import { whenText } from "../../whenText";

const MOST = 5;

/** The last drawings, for the screen that shows while none is open: files of this computer, in a browser those of the library. */
export function RecentDrawings() {
  const files = useRecentFiles();
  const items = useRecentItems();
  const open = (key: string) => window.quorvelDesktop?.openRecent(key);
  const rows = window.quorvelDesktop
    ? files.map(({ key, name, folder }) => ({ key, name, note: folder, open: () => open(key) }))
    : items.map((item) => {
        return {
          key: item.id,
          name: item.name,
          note: whenText(item.opened),
          open: () => tellFailure(openFromLibrary(item)),
        };
      });
  if (rows.length === 0) return null;
  return (
    <section className="recent-drawings" aria-label="Recent drawings">
      <h2>Recent drawings</h2>
      {rows.slice(0, MOST).map((row) => (
        <button key={row.key} type="button" className="list-row" title={row.name} onClick={opensOnce(row.open)}>
          <Icon name="file" />
          <span className="cut">{row.name}</span>
          <span className="quiet cut">{row.note}</span>
        </button>
      ))}
    </section>
  );
}

function useRecentItems(): readonly LibraryItem[] {
  const [items, setItems] = useState<readonly LibraryItem[]>([]);
  const isReady = useHubStore(({ ready }) => ready);
  const version = useHubStore((hub) => hub.version);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version tells that the library has changed
  useEffect(() => {
    if (!isReady || window.quorvelDesktop) return;
    library()
      .recent(MOST)
      .then(setItems, (error) => console.warn("The recent drawings can't be listed:", error));
  }, [isReady, version]);
  return items;
}

/*
 * Renders three independent sections, each fed by its own stores or hooks. A card of an open tab
 * switches to the viewer and activates that tab, a kept file is reopened or, after a question,
 * removed, and a recent file is handed to the desktop bridge by its key. The first two sections
 * disappear when they have nothing to list, while the third shows a hint instead, so that its
 * button for opening a PDF stays within reach.
 */
import type { KeptFileMeta } from "@app/drawings/drafts/draftRecords";
import { forgetKeptFile, openKeptFile } from "@app/drawings/drafts/keptFiles";
import { nameForKey } from "@app/drawings/drafts/keyNames";
import { draftNames } from "@app/drawings/drafts/localDrafts";
import { openPdfDialog } from "@app/drawings/opening/openFiles";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { browserStorage } from "@app/model/keptSetting";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { shortenName } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { navigateHub } from "@app/state/hubStore";
import { useRecentFiles } from "@app/state/recentFiles";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { Question } from "@app/widgets/dialog-shell/Question";
import { Icon } from "@app/widgets/Icon";
import { Empty } from "@app/widgets/notices";
import { ListRow, ListTable } from "@app/widgets/table/ListTable";
import { useState } from "react";
import { tellFailure } from "../../tellFailure";
import { HubSection } from "../shared/Screen";
import { useKeptFiles } from "../shared/useKeptFiles";

/** Drawings that are at hand without the library: open ones, those with kept markups, and files on this computer. */

export function OpenDrawings() {
  const tabs = useViewerStore((viewer) => viewer.tabs.tabs);
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  // Tabs alone are not enough: the section stays away until the document's phase is "ready". Both
  // store hooks stand above this return because React needs the same hooks on each render.
  if (!isReady || tabs.length === 0) return null;
  const show = (id: string) => {
    // The view changes at once, without waiting for the tab to be activated; a failure of that is
    // told separately.
    navigateHub({ view: "viewer" });
    tellFailure(activate(id));
  };
  return (
    <HubSection title="Open drawings">
      <div className="drawing-cards">
        {tabs.map(({ id, name, dirty }) => (
          <button key={id} type="button" className="drawing-card" title={name} onClick={() => show(id)}>
            <Icon name="file" />
            <span className="cut">{name}</span>
            {dirty && <span className="quiet">Unsaved</span>}
          </button>
        ))}
      </div>
    </HubSection>
  );
}

/**
 * Sizes are divided by 1,048,576, so 3,670,016 bytes read as "3.5 MB".
 */
const MB = 1024 * 1024;
const KEPT = "Unsaved markups kept";

export function KeptDrawings() {
  const { files, refresh } = useKeptFiles();
  // Holds the whole record and not just the id, because the question names the file. Null means
  // that no question is open.
  const [removing, setRemoving] = useState<KeptFileMeta | null>(null);
  if (files.length === 0) return null;
  return (
    <HubSection title="Kept in this browser">
      {removing && (
        <Question
          text={`Remove ${shortenName(removing.name)} with its unsaved markups from this browser?`}
          action="Remove"
          danger
          onAction={() => {
            // The question closes before the removal starts, so it cannot be confirmed a second
            // time meanwhile. The list is read again only after the removal has succeeded.
            setRemoving(null);
            tellFailure(forgetKeptFile(removing.id).then(refresh));
          }}
          onCancel={() => setRemoving(null)}
        />
      )}
      <ul className="hub-rows">
        {files.map((file) => {
          const { id, name, size, at } = file;
          return (
            <li key={id}>
              <Button
                kind="link"
                icon="draftKept"
                help={`Opens ${name} with its unsaved markups. Kept ${momentText(at)}, ${(size / MB).toFixed(1)} MB, only in this browser.`}
                onClick={onFirstClick(() => tellFailure(openKeptFile(id)))}
              >
                <span className="cut">{name}</span>
              </Button>
              <span className="chip">{KEPT}</span>
              <span className="fill" />
              <Button label={`Remove ${name}`} onClick={() => setRemoving(file)}>
                Remove
              </Button>
            </li>
          );
        })}
      </ul>
    </HubSection>
  );
}

/**
 * Takes milliseconds since 1970, as Date does, and shows them in the local time zone.
 */
function momentText(at: number): string {
  return new Date(at).toLocaleString(dateLocale(), { dateStyle: "medium", timeStyle: "short" });
}

/** The files that the desktop application opened or saved last. */
export function OnThisComputer() {
  const files = useRecentFiles();
  // Drafts are looked up by a key made from the file name alone. Two recent files with the same
  // name in different folders therefore carry the same mark.
  const kept = draftNames(browserStorage());
  // Without the desktop bridge a click does nothing. The key tells apart files that share a name.
  const open = (key: string) => window.quorvelDesktop?.openRecent(key);
  return (
    <HubSection
      title="On this computer"
      actions={
        <Button icon="open" onClick={openPdfDialog}>
          Open PDF
        </Button>
      }
    >
      {files.length === 0 ? (
        <Empty text="PDFs you open or save from this computer are listed here." />
      ) : (
        <ListTable columns={[{ text: "Name" }, { text: "Folder" }]}>
          {files.map(({ key, name, folder }) => (
            <ListRow
              key={key}
              name={name}
              icon="file"
              mark={kept.has(nameForKey(name)) && <span className="chip">{KEPT}</span>}
              onOpen={() => open(key)}
            >
              <td>{folder}</td>
            </ListRow>
          ))}
        </ListTable>
      )}
    </HubSection>
  );
}

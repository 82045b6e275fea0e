/*
 * Lists one folder of a connected cloud account as a table, whose entries can be entered, opened
 * or imported. A change of account or folder lists anew through the account's connector, and the
 * kind of an entry decides what a click or its menu does. Entering a folder notes its name and
 * parent in a map shared by the module and then navigates; the path bar is rebuilt from those
 * notes. Opening and importing go through one runner, which lets one job run at a time and shows
 * its progress or failure above the table.
 */
import type { CloudAccount } from "@app/model/hub/accounts";
import { hasPdfName } from "@app/model/pdfFiles";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { navigateHub, useHubStore } from "@app/state/hubStore";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { Empty, Notice } from "@app/widgets/notices";
import { ListRow, ListTable, type TableColumn } from "@app/widgets/table/ListTable";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useState } from "react";
import type { CloudEntry } from "../../cloud/connectors/cloudConnector";
import { connectorOf, importRevitSheets } from "../../cloud/connectors/connectAccount";
import { importFromAccount } from "../../library/store/itemFiles";
import { openFromAccount } from "../../library/store/openingDrawings";
import { whenText } from "../../whenText";
import { PathBar } from "../shared/PathBar";
import { Screen } from "../shared/Screen";
import { sizeText } from "../shared/sizeText";

interface AccountBrowserProps {
  readonly accountId: string;
  /**
   * Null for the top of the account.
   */
  readonly folder: string | null;
}

/** One folder of a connected account. */
export function AccountBrowser({ accountId, folder }: AccountBrowserProps) {
  const account = useHubStore(({ accounts }) => accounts.find(({ id }) => id === accountId));
  if (!account) return <Empty text="That account is no longer connected." />;
  // The folder view is a component of its own, so its hooks start once an account is found. Hooks
  // placed after the early return above would break React's fixed hook order.
  return <AccountFolder account={account} folder={folder} />;
}

/** A folder that was entered, and from where. */
interface Entered {
  readonly name: string;
  /**
   * Null when it was entered from the top of the account, which ends the walk in pathTo.
   */
  readonly from: string | null;
}

/** By account and folder. The screen comes back from drawings to where it was. */
const entered = new Map<string, Entered>();
/**
 * Both ids go into the key, so equal folder ids in two accounts stay apart: account "a1" and
 * folder "f7" give "a1 f7".
 */
const enteredKey = (accountId: string, folderId: string) => `${accountId} ${folderId}`;

interface Listing {
  /**
   * Null while loading. An empty list means that loading has ended, either with nothing found or
   * with an error.
   */
  readonly entries: readonly CloudEntry[] | null;
  readonly error: string | null;
}

const LOADING: Listing = { entries: null, error: null };

const COLUMNS: readonly TableColumn[] = [
  { text: "Name" },
  { text: "Modified" },
  { text: "Size", numeric: true },
  { text: "Actions", isUnseen: true },
];

function AccountFolder({ account, folder }: { readonly account: CloudAccount; readonly folder: string | null }) {
  const { id: accountId, label, mode } = account;
  const [{ entries, error }, setListing] = useState<Listing>(LOADING);
  const [step, setStep] = useState<string | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  useEffect(() => {
    // The cleanup clears this flag, so an answer that arrives after the folder changed is dropped.
    // Without it, a slow listing of the former folder could replace the newer one.
    let isCurrent = true;
    setListing(LOADING);
    // A failed job in the former folder would otherwise stay on show above the new one.
    setFailure(null);
    connectorOf(accountId)
      .then((connector) => connector.list(folder))
      .then(
        (found) => isCurrent && setListing({ entries: found, error: null }),
        (reason: unknown) => isCurrent && setListing({ entries: [], error: messageOf(reason) }),
      );
    return () => {
      isCurrent = false;
    };
  }, [accountId, folder]);

  const go = (to: string | null) =>
    navigateHub({ view: "account", account: accountId, ...(to === null ? {} : { folder: to }) });
  const enter = ({ id, name }: CloudEntry) => {
    // The note has to be written before navigating, because the path bar reads the map when the
    // new folder renders, and a later change to the map would not render it again.
    entered.set(enteredKey(accountId, id), { name, from: folder });
    go(id);
  };
  // The progress text doubles as a lock: while one is set, a further call does nothing. An error
  // from the job becomes the failure notice, and the text is cleared either way, which frees the
  // next job.
  const work = async (saying: string, doing: () => Promise<unknown>) => {
    if (step !== null) return;
    setFailure(null);
    setStep(saying);
    try {
      await doing();
    } catch (reason) {
      setFailure(messageOf(reason));
    } finally {
      setStep(null);
    }
  };
  const importSheets = ({ id }: CloudEntry) =>
    work("Preparing the model's sheets", async () => {
      // Handing over setStep lets the import replace the progress text as it goes; work clears
      // whichever text was set last.
      const count = await importRevitSheets(accountId, id, setStep);
      showToast(`Added ${countText(count, "sheet")} to My documents.`);
    });
  const importFile = ({ id, name }: CloudEntry) =>
    work(`Importing ${name}`, async () => {
      const item = await importFromAccount(accountId, id, name);
      showToast(`Added ${item.name} to My documents.`);
    });
  const open = (entry: CloudEntry) => {
    const kind = kindOf(entry, account);
    if (kind === "folder") enter(entry);
    else if (kind === "model") void importSheets(entry);
    else if (kind === "pdf") {
      void work(`Opening ${entry.name}`, () => openFromAccount(accountId, folder, entry.id, entry.name));
    } else showToast("Only PDF drawings open in the viewer.", "error");
  };
  const menuFor = (entry: CloudEntry) => {
    const kind = kindOf(entry, account);
    if (kind === "model") return [{ id: "sheets", label: "Import sheets as PDFs", icon: "download" }] as const;
    const rows = [{ id: "open", label: "Open", icon: "open" }] as const;
    return kind === "pdf"
      ? [...rows, { id: "import", label: "Import to My documents", icon: "download" } as const]
      : rows;
  };
  // Ids other than "import" go to open, which looks at the kind again. So "sheets" on a model
  // leads to importSheets, and "open" on a PDF leads to the viewer.
  const pick = (action: string, entry: CloudEntry) => {
    if (action === "import") void importFile(entry);
    else open(entry);
  };

  const steps = [
    { key: "accounts", name: "Accounts", go: () => navigateHub({ view: "accounts" }) },
    { key: "top", name: label, go: () => go(null) },
    ...pathTo(accountId, folder).map(({ id, name }) => ({ key: id, name, go: () => go(id) })),
  ];
  return (
    <Screen
      title={<PathBar label="Folder path" steps={steps} isTitle />}
      actions={mode === "test" && <span className="chip">Test service</span>}
    >
      {step !== null && <Notice tone="info" text={`${step}...`} />}
      {(failure ?? error) && <Notice tone="error" text={(failure ?? error)!} />}
      {entries === null && <Empty text="Loading..." />}
      {entries?.length === 0 && !error && <Empty text="This folder is empty." />}
      {entries && entries.length > 0 && (
        <ListTable columns={COLUMNS}>
          {entries.map((entry) => {
            const kind = kindOf(entry, account);
            return (
              <ListRow
                key={entry.id}
                name={entry.name}
                icon={kind === "folder" ? "open" : "file"}
                hindrance={kind === "other" ? "Only PDF drawings open here" : undefined}
                onOpen={() => open(entry)}
              >
                <td>{whenText(entry.modified ?? null)}</td>
                <td className="number">{entry.size !== undefined && kind !== "folder" && sizeText(entry.size)}</td>
                <td>
                  {(kind === "pdf" || kind === "model") && (
                    <MenuButton
                      icon="more"
                      label={`Actions for ${entry.name}`}
                      small
                      disabled={step !== null}
                      rows={menuFor(entry)}
                      onPick={(action) => pick(action, entry)}
                    />
                  )}
                </td>
              </ListRow>
            );
          })}
        </ListTable>
      )}
    </Screen>
  );
}

/** Building models are files whose sheets can be imported. */
function kindOf({ kind, name }: CloudEntry, { service }: CloudAccount): "folder" | "pdf" | "model" | "other" {
  // The folder test comes first, so a folder named "Plans.pdf" is still entered as a folder.
  // "Tower.RVT" is a model when the service is "autodesk" and "other" elsewhere.
  if (kind === "folder") return "folder";
  if (hasPdfName(name)) return "pdf";
  return service === "autodesk" && /\.rvt$/i.test(name) ? "model" : "other";
}

/** Folders that the address names, but nobody entered since the page began, have no names here. */
function pathTo(accountId: string, folder: string | null): readonly { readonly id: string; readonly name: string }[] {
  const path: { readonly id: string; readonly name: string }[] = [];
  // Walks from the open folder up to the top, putting each parent in front: C entered from B, and
  // B entered from the top, gives B, C. An id that is already in the path ends the walk, so notes
  // that name each other as parents cannot loop forever.
  for (let id = folder; id !== null && !path.some((one) => one.id === id); ) {
    // Without a note the parent is unknown too, so the path shows "Folder" directly below the
    // account.
    const { name, from }: Entered = entered.get(enteredKey(accountId, id)) ?? { name: "Folder", from: null };
    path.unshift({ id, name });
    id = from;
  }
  return path;
}

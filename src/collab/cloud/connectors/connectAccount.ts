/*
 * Connects outside accounts and folders of this computer, hands out their connectors, and removes
 * them again. An account is a record in the hub store's list, and what is needed to reach it is
 * kept apart under the same id: tokens for a live service, a directory handle for a folder.
 * Connecting stores that access first and the record last, and disconnecting goes in the same
 * order. Connectors are built from the record on first use and shared through a map of promises,
 * on which the import of sheets also relies.
 */
import { pickFiles } from "@app/commands/drawing-set/pickFiles";
import type { CloudAccount, CloudServiceId } from "@app/model/hub/accounts";
import { hubStore } from "@app/state/hubStore";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { wait } from "@quorvel/core/events/wait";
import { messageOf } from "@quorvel/core/messageOf";
import { PERSONAL } from "../../library/store/libraryItems";
import { saveAccounts } from "../../library/store/libraryLists";
import { library, localStore } from "../../library/store/opened";
import { serviceState } from "../serviceCatalogue";
import { signInWithOAuth } from "../sign-in/signInWithOAuth";
import { AutodeskConnector } from "./AutodeskConnector";
import { forgetAccess, httpOf, keepTokens } from "./accountAccess";
import { BoxConnector } from "./BoxConnector";
import type { CloudConnector } from "./cloudConnector";
import { DropboxConnector } from "./DropboxConnector";
import { EgnyteConnector } from "./EgnyteConnector";
import { GraphConnector } from "./GraphConnector";
import { LocalFolderConnector, mayUseFolder, PickedFilesConnector } from "./localFolders";
import { ProcoreConnector } from "./ProcoreConnector";

/** Made when an account is first used, and kept until the page is closed. */
const connectors = new Map<string, Promise<CloudConnector>>();
/**
 * One key per account: "a1" gives "handle:a1". Connecting a folder writes it, folderConnector
 * reads it, and forget sets it to null.
 */
const folderKey = (accountId: string) => `handle:${accountId}`;

/** The connector of a connected account. Fails with a sentence when there is none. */
export async function connectorOf(accountId: string): Promise<CloudConnector> {
  const account = hubStore.get().accounts.find(({ id }) => id === accountId);
  if (!account) throw new Error("That account is no longer connected.");
  const found = connectors.get(accountId);
  if (found) return found;
  const made = account.service === "local" ? folderConnector(account) : serviceConnector(account);
  // The promise is kept, not its result, so calls that come while the connector is still being
  // made share one attempt and one permission prompt.
  connectors.set(accountId, made);
  // A failed attempt is dropped, so the next call tries again, for example once access to the
  // folder is allowed. The caller still gets the error, because this handler hangs on a separate
  // branch of the promise.
  made.catch(() => connectors.delete(accountId));
  return made;
}

async function folderConnector({ id }: CloudAccount): Promise<CloudConnector> {
  const folder = await localStore().getKv(folderKey(id));
  // Picked files leave no handle behind. Their connector sits only in the map, so after a reload
  // the lookup lands here and finds nothing.
  if (!(folder instanceof FileSystemDirectoryHandle)) {
    throw new Error("This folder was imported for one visit only. Add it again.");
  }
  // Reading is enough to browse. The connector asks for write access itself when something is
  // saved.
  if (!(await mayUseFolder(folder, "read"))) throw new Error("Allow access to the folder to browse it.");
  return new LocalFolderConnector(folder);
}

async function serviceConnector(account: CloudAccount): Promise<CloudConnector> {
  const { service, mode } = account;
  const http = await httpOf(account);
  const { values } = serviceState(service);
  switch (service) {
    case "onedrive":
    case "sharepoint":
      return new GraphConnector(service, http, values.siteSearch);
    case "box":
      return new BoxConnector(http);
    case "dropbox":
      return new DropboxConnector(http);
    case "egnyte":
      // A test account has no domain of its own, so it gets a fixed one.
      return new EgnyteConnector(http, mode === "test" ? "test" : (values.domain ?? ""));
    case "procore":
      return new ProcoreConnector(http, values.companyId ?? "0");
    case "autodesk":
      return new AutodeskConnector(http);
    default:
      throw new Error("That account holds no files.");
  }
}

/** Null when the person gave it up. */
export async function connectAccount(service: CloudServiceId): Promise<CloudAccount | null> {
  const { spec, mode, missing, values } = serviceState(service);
  if (mode === "off") {
    // With the labels "Key" and "Domain" missing, the message ends in " Missing: Key, Domain.";
    // with none missing, labels is empty and that sentence is left out.
    const labels = missing.map(({ label }) => label).join(", ");
    throw new Error(`${spec.label} is switched off.${labels && ` Missing: ${labels}.`}`);
  }
  // Made before the sign-in, because tokens and folder handles are stored under it ahead of the
  // record.
  const id = newId();
  if (service === "local") return connectFolder(id);
  // A test account needs no sign-in, so no tokens are kept for it.
  if (mode === "test") return addAccount({ id, service, label: `${spec.label} (test service)`, mode });
  const tokens = await signInWithOAuth(service, values);
  // Kept before the account is listed, so a listed account has its tokens. If listing fails,
  // addAccount removes them again.
  await keepTokens(id, tokens);
  return addAccount({ id, service, label: spec.label, mode });
}

interface FolderWindow {
  readonly showDirectoryPicker?: (options: {
    readonly id: string;
    readonly mode: "readwrite";
  }) => Promise<FileSystemDirectoryHandle>;
}

async function connectFolder(id: string): Promise<CloudAccount | null> {
  const account = { id, service: "local", mode: "live" } as const;
  // Browsers without this picker take the branch below, which gets a plain list of files that can
  // be read but not written.
  const { showDirectoryPicker } = globalThis as FolderWindow;
  if (!showDirectoryPicker) {
    const files = await pickedFiles();
    if (files.length === 0) return null;
    // Put in the map by hand, since connectorOf could not rebuild it from anything stored.
    connectors.set(id, Promise.resolve(new PickedFilesConnector(files)));
    // "Site/Plans/a.pdf" gives "Site". An empty path splits into one empty string, which is why
    // the fallback uses || and not ??.
    const folder = files[0]!.webkitRelativePath.split("/")[0] || "Folder";
    return addAccount({ ...account, label: `${folder} (read-only)` });
  }
  let folder: FileSystemDirectoryHandle;
  try {
    // Taken off the global object above, so it has to be called with that object as its receiver
    // or the browser refuses the call.
    folder = await showDirectoryPicker.call(globalThis, { id: "quorvel-drawings", mode: "readwrite" });
  } catch (error) {
    // The browser reports a closed picker as an AbortError. That counts as giving up, and other
    // errors go on to the caller.
    if (error instanceof Error && error.name === "AbortError") return null;
    throw error;
  }
  await localStore().setKv(folderKey(id), folder);
  return addAccount({ ...account, label: folder.name });
}

function pickedFiles(): Promise<readonly File[]> {
  // Cancelling resolves with an empty list, which connectFolder turns into null.
  return new Promise((resolve) => pickFiles({ accept: "", isFolder: true }, resolve, () => resolve([])));
}

async function addAccount(found: Omit<CloudAccount, "connected">): Promise<CloudAccount> {
  const account = { ...found, connected: new Date().toISOString() };
  try {
    await saveAccounts([...hubStore.get().accounts, account]);
  } catch (error) {
    await forget(account.id); // nobody could reach them any more
    throw error;
  }
  return account;
}

/** Nothing of it stays in this browser. */
export async function disconnectAccount(accountId: string): Promise<void> {
  // Access goes first. If that fails, the account stays in the list and can be disconnected again.
  await forget(accountId);
  await saveAccounts(hubStore.get().accounts.filter(({ id }) => id !== accountId));
}

/**
 * Clears every kind of access without asking which kind the account had, so it serves both a
 * disconnect and a connection that could not be saved.
 */
async function forget(accountId: string): Promise<void> {
  connectors.delete(accountId);
  await forgetAccess(accountId);
  await localStore().setKv(folderKey(accountId), null);
}

const POLL_MS = { test: 300, live: 5000 } as const;

/** Puts the sheets of a building model into a space of the library, and gives how many there were. */
export async function importRevitSheets(
  accountId: string,
  itemId: string,
  progress: (step: string) => void,
  space = PERSONAL,
): Promise<number> {
  const connector = await connectorOf(accountId);
  if (!(connector instanceof AutodeskConnector)) throw new Error("That account has no building models.");
  // The account may have left the list while the connector was being made; the slower live pace
  // then applies.
  const mode = hubStore.get().accounts.find(({ id }) => id === accountId)?.mode ?? "live";
  const sheets = await connector.revitSheets(itemId, progress, wait, POLL_MS[mode]);
  // Sheets go up one after the other, so the index is also the number already added. If the third
  // of five fails, the message says 2 of 5 were added, and those two stay in the library.
  for (const [before, { name, bytes }] of sheets.entries()) {
    try {
      await library().upload(space, null, name, bytes);
    } catch (error) {
      throw new Error(`${name} was not added, and ${before} of ${sheets.length} before it were: ${messageOf(error)}`);
    }
  }
  return sheets.length;
}

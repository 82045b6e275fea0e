/*
 * Decides what can be done with a library item and builds its menu. `actionGroups` picks the
 * actions by kind, folder rights, project permissions, check-out and linked accounts; `itemMenu`
 * turns the groups into rows with separators and runs the action whose label was picked. Actions
 * either work at once on the library or the project, or open a dialog that does the rest. What is
 * disabled here follows the project as it was drawn, while changes to check-outs are applied to
 * the newest project.
 */
import type { CloudAccount } from "@app/model/hub/accounts";
import type { Project } from "@app/model/hub/project";
import { showToast } from "@app/state/app-store/toasts";
import { hubStore, navigateHub, openHubDialog } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import type { MenuItem, MenuRow } from "@app/widgets/menu/Menu";
import { envelopeStatusText, refreshEnvelope, type SentEnvelope, sendForSignature } from "../../cloud/eSignature";
import { downloadItem } from "../../library/store/itemFiles";
import type { LibraryItem } from "../../library/store/libraryItems";
import { updateProject } from "../../library/store/libraryLists";
import { library } from "../../library/store/opened";
import { openFromLibrary } from "../../library/store/openingDrawings";
import { normaliseEmail } from "../../namesAndJoinCodes";
import { can, checkOutFile, checkoutOf, undoCheckout } from "../../projects/projectModel";
import { drawingOfLibrary } from "../../session/view/startingSession";
import { tellFailure } from "../../tellFailure";
import { storageAccounts } from "./dialogs/accountDialogs";
import { openLibraryDialog } from "./dialogs/libraryDialogs";
import type { LibraryRow } from "./readFolder";

/** An action on an item, as a row of its menu. */
interface ItemAction extends Omit<MenuItem, "id"> {
  /**
   * May return a promise or nothing; `pick` treats both alike, so an action needs no error
   * handling of its own.
   */
  readonly run: () => unknown;
}

/**
 * What an action depends on besides the item and its rights. The table passes these to each row as
 * separate props, so that its memo can compare them one by one.
 */
export interface ItemSurroundings {
  readonly project: Project | null;
  readonly email: string;
  readonly accounts: readonly CloudAccount[];
  /** That of the file, where it was sent to be signed. */
  readonly envelope: SentEnvelope | undefined;
}

/**
 * A file is opened as a drawing, a folder by navigating into it. The space of a project item is
 * the id of the project, so a space that matches no project leads to the documents view.
 */
export function openItem(item: LibraryItem): void {
  const { id, kind, space } = item;
  if (kind === "file") tellFailure(openFromLibrary(item));
  else if (hubStore.get().projects.some((project) => project.id === space)) {
    navigateHub({ view: "project", project: space, folder: id });
  } else navigateHub({ view: "documents", folder: id });
}

/** The groups of the menu, from the top down. */
function actionGroups(row: LibraryRow, around: ItemSurroundings): readonly (readonly ItemAction[])[] {
  const { item, rights } = row;
  const { project, email } = around;
  const isFile = item.kind === "file";
  // Only a file can be checked out, so this stays false for folders, even if something inside is
  // held; the delete dialog looks into them.
  const isOut = project !== null && isFile && checkoutOf(project, item.id) !== null;
  const common: readonly ItemAction[] = [
    { label: isFile ? "Open" : "Open folder", icon: "open", run: () => openItem(item) },
    { label: "Rename", icon: "rename", disabled: !rights.rename, run: () => openLibraryDialog("rename-item", item) },
    { label: "Move to", icon: "forward", disabled: !rights.remove, run: () => openLibraryDialog("move-items", [item]) },
  ];
  // Kept apart from the common actions, as it stands in a group of its own at the bottom.
  const remove: ItemAction = {
    label: "Delete",
    icon: "trash",
    danger: true,
    disabled: !rights.remove || isOut,
    help: isOut ? "It is checked out." : undefined,
    run: () => openLibraryDialog("delete-items", [item]),
  };
  const folderAccess: ItemAction = {
    label: "Folder access",
    icon: "lock",
    // `project` can be null by type only: the action is offered just where `mayManage` has found a
    // project.
    run: () => openHubDialog("folder-access", { projectId: project?.id, folder: item }),
  };
  if (!isFile) {
    const mayManage = project !== null && can(project, email, "managePermissions");
    // An empty group stands for no permission and is dropped by `itemMenu`, together with its
    // separator.
    return [common, mayManage ? [folderAccess] : [], [remove]];
  }
  return [[...common, ...fileActions(row, around)], project ? projectActions(project, item, email) : [], [remove]];
}

function fileActions(
  { item, rights }: LibraryRow,
  { project, email, accounts, envelope }: ItemSurroundings,
): readonly ItemAction[] {
  // Without a project there is nobody to set permissions, so copying and sharing are open to the
  // person.
  const mayCopy = !project || can(project, email, "saveCopy");
  const mayShare = !project || can(project, email, "createSessions");
  const own: readonly ItemAction[] = [
    { label: "Duplicate", icon: "copy", disabled: !rights.add, run: () => library().duplicate(item.id) },
    { label: "Download", icon: "download", disabled: !mayCopy, run: () => downloadItem(item) },
  ];
  // Without servers only duplicating and downloading are left; sessions, accounts and signatures
  // are not offered.
  if (!reachesServers()) return own;
  const startSession = () => openHubDialog("create-session", [drawingOfLibrary(item)]);
  // With several DocuSign accounts the first one is used to send.
  const signer = accounts.find(({ service }) => service === "docusign");
  return [
    ...own,
    { label: "Start a session with it", icon: "people", disabled: !mayShare, run: startSession },
    ...(storageAccounts(accounts).length > 0
      ? [
          {
            label: "Copy to an account",
            icon: "cloud",
            disabled: !mayCopy,
            run: () => openLibraryDialog("copy-to-account", item),
          } satisfies ItemAction,
        ]
      : []),
    ...(signer ? signatureActions(item, signer, envelope) : []),
  ];
}

/**
 * The envelope decides which actions there are: without one the file can be sent, with one its
 * status can be checked or the request voided.
 */
function signatureActions(item: LibraryItem, signer: CloudAccount, envelope?: SentEnvelope): readonly ItemAction[] {
  if (!envelope) {
    const send = async () => {
      await sendForSignature(item, signer.id);
      showToast("Sent to DocuSign. Add signers there; the signed copy comes back here.");
    };
    return [{ label: "Send for signature", icon: "signature", run: send }];
  }
  const check = async () => {
    const refreshed = await refreshEnvelope(envelope);
    // When the refresh gives nothing back, no status is told.
    if (refreshed) showToast(`Signature: ${envelopeStatusText(refreshed.status)}.`);
  };
  return [
    { label: "Check signature status", icon: "signature", run: check },
    { label: "Void signature request", icon: "close", run: () => openLibraryDialog("void-envelope", envelope) },
  ];
}

function projectActions(project: Project, item: LibraryItem, email: string): readonly ItemAction[] {
  const held = checkoutOf(project, item.id);
  // False when nobody holds the file. The email is normalised before comparing, as a different
  // spelling of it would otherwise hide the person's own check-out.
  const isMine = held?.by === normaliseEmail(email);
  const file = { projectId: project.id, item };
  // The rule gets the newest project, not the one the menu was drawn with, so a check-out made by
  // somebody else in the meantime is seen by `checkOutFile` and not overwritten with old data.
  const change = (rule: (newest: Project) => Project) => updateProject(project.id, rule);
  const checkOut: ItemAction = {
    label: "Check out",
    icon: "lock",
    disabled: !can(project, email, "reviseFiles"),
    run: () => change((newest) => checkOutFile(newest, email, item.id, new Date())),
  };
  const checkIn: ItemAction = { label: "Check in", icon: "upload", run: () => openLibraryDialog("check-in", file) };
  const undo: ItemAction = {
    label: "Undo check-out",
    icon: "unlock",
    disabled: !isMine && !can(project, email, "undoCheckouts"),
    // Goes by the same fresh project. The person's own check-out can be undone without a
    // permission; that of others needs "undoCheckouts".
    run: () => change((newest) => undoCheckout(newest, email, item.id)),
  };
  // A free file offers Check out and Revisions; one the person holds offers Check in, Undo
  // check-out and Revisions; one held by somebody else offers Undo check-out and Revisions.
  return [
    ...(held ? [] : [checkOut]),
    ...(isMine ? [checkIn] : []),
    ...(held ? [undo] : []),
    { label: "Revisions", icon: "listNumber", run: () => openLibraryDialog("revisions", file) },
  ];
}

/** The menu of an item, and what does what was picked there. */
export function itemMenu(row: LibraryRow, around: ItemSurroundings) {
  // Empty groups have to go before the separators are set, or two would stand next to each other.
  const groups = actionGroups(row, around).filter((group) => group.length > 0);
  // A separator goes before each group but the first: groups of three, one and one make five
  // actions and two separators, seven rows in all.
  const rows = groups.flatMap((group, index): MenuRow[] => {
    // `run` is taken out, as the menu only draws, and the label becomes the id. Labels must
    // therefore differ within one menu, or `pick` would run the first of those that are the same.
    const items = group.map(({ run: _, ...action }) => ({ ...action, id: action.label }));
    return index > 0 ? ["separator", ...items] : items;
  });
  const pick = (id: string) => {
    const action = groups.flat().find(({ label }) => label === id);
    // Starting the action inside `then` turns an error thrown at once into a rejected promise, so
    // `tellFailure` gets it just like a later one. An id that matches no action does nothing.
    tellFailure(Promise.resolve().then(action?.run));
  };
  return { rows, pick };
}

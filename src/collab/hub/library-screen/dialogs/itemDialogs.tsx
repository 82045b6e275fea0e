/*
 * Holds the dialogs that create, rename, delete and move library items. Creating and renaming only
 * prompt for a name, checked by `itemNameProblem`, and pass it to the library. Deleting first
 * looks for check-outs, and moving lets the person pick a place and a folder where they may add
 * items. Permissions come from the project whose id equals the `space` of an item; a space without
 * a project is treated as the person's own.
 */
import { type LibraryItem, PERSONAL } from "@app/collab/library/store/libraryItems";
import { library } from "@app/collab/library/store/opened";
import type { Project } from "@app/model/hub/project";
import { countText, shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { closeHubDialog, hubStore, useHubStore } from "@app/state/hubStore";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice } from "@app/widgets/notices";
import { useCallback, useMemo, useState } from "react";
import { itemNameProblem } from "../../../namesAndJoinCodes";
import { folderRights, isFolderHidden } from "../../../projects/folderRights";
import { checkoutOf, hasMember } from "../../../projects/projectModel";
import { FolderList } from "../../shared/FolderList";
import { HubDialog } from "../../shared/HubDialog";
import { ConfirmDialog, PromptDialog, useDialogWork } from "../../shared/prompts";

export function NewFolderDialog({ arg }: { readonly arg: Pick<LibraryItem, "space" | "parentId"> }) {
  return (
    <PromptDialog
      title="New folder"
      label="Folder name"
      action="Create"
      problemOf={itemNameProblem}
      onDone={(name) => library().createFolder(arg.space, arg.parentId, name)}
    />
  );
}

export function RenameDialog({ arg: item }: { readonly arg: LibraryItem }) {
  return (
    <PromptDialog
      title={item.kind === "folder" ? "Rename folder" : "Rename file"}
      label="Name"
      action="Rename"
      initial={item.name}
      problemOf={itemNameProblem}
      onDone={(name) => library().rename(item.id, name)}
    />
  );
}

export function DeleteDialog({ arg: items }: { readonly arg: readonly LibraryItem[] }) {
  const remove = async () => {
    // Has to come before the delete: it throws at the first item that is checked out, and then
    // none of the chosen items is deleted.
    await refuseCheckedOut(items);
    // The toast counts what the library reports, which need not equal the number of items chosen.
    const count = await library().delete(items.map(({ id }) => id));
    showToast(`Deleted ${countText(count, "item")}.`);
  };
  return (
    <ConfirmDialog
      title={items.length === 1 ? `Delete ${shortenName(items[0]!.name)}?` : `Delete ${items.length} items?`}
      text="Folders are deleted with everything in them. This cannot be undone."
      action="Delete"
      onDone={remove}
    />
  );
}

/** What lies in folders counts, too: somebody is working on it. */
async function refuseCheckedOut(items: readonly LibraryItem[]): Promise<void> {
  // Read from the store when the deletion is confirmed, not when the dialog was drawn, so a
  // check-out that reached the store in between counts.
  const { projects } = hubStore.get();
  for (const item of items) {
    const project = projectOf(projects, item.space);
    // Only a folder inside a project needs its contents fetched; personal items can't be checked
    // out, so they skip the search.
    const inside = project && item.kind === "folder" ? await library().descendants(item) : [];
    // The item itself is searched before its contents, and the error names the one found, which
    // may lie deep in a chosen folder.
    const held = project && [item, ...inside].find(({ id }) => checkoutOf(project, id));
    if (held) throw new Error(`${shortenName(held.name)} is checked out.`);
  }
}

export function MoveDialog({ arg: items }: { readonly arg: readonly LibraryItem[] }) {
  const { projects, profile } = useHubStore((hub) => hub);
  // Starts at the place of the first item, so the list must hold at least one. The path starts at
  // the top of that place, not in the folder the items are in.
  const [space, setSpace] = useState(items[0]!.space);
  const [path, setPath] = useState<readonly { readonly id: string; readonly name: string }[]>([]);
  const { error, isBusy, run } = useDialogWork();
  // Only projects that have the person as a member are offered, after their own documents.
  const places = useMemo(
    () => [
      { value: PERSONAL, label: "My documents" },
      ...projects.filter((one) => hasMember(one, profile.email)).map(({ id, name }) => ({ value: id, label: name })),
    ],
    [projects, profile.email],
  );
  // Is made anew when the place changes, so that the folder list reads from the new one.
  const list = useCallback((folder: string | null) => foldersOf(space, folder, items), [space, items]);
  // Folder ids from the top down, the order in which `folderRights` expects them.
  const chain = path.map(({ id }) => id);
  // Worked out again for each folder that is opened, as rights may differ between folders of one
  // project.
  const mayAdd = folderRights(projectOf(projects, space), profile.email, chain).add;
  const move = async () => {
    const folder = path.at(-1);
    await library().move(
      items.map(({ id }) => id),
      space,
      folder?.id ?? null,
    );
    // At the top of a place there is no folder to name, so the label of the place is used. It is
    // found because `space` comes from the choices or from the items being moved.
    showToast(`Moved to ${shortenName(folder?.name ?? places.find(({ value }) => value === space)!.label, 60)}.`);
  };
  const buttons = (
    <DialogButtons
      onCancel={closeHubDialog}
      busy={isBusy}
      disabled={!mayAdd}
      help={mayAdd ? undefined : "You cannot add files here."}
      onClick={() => void run(move)}
    >
      Move here
    </DialogButtons>
  );
  return (
    <HubDialog title={items.length === 1 ? "Move to" : `Move ${items.length} items to`} footer={buttons}>
      <Field label="Place">
        <Choice
          label="Place"
          value={space}
          choices={places}
          onChange={(place) => {
            // Folder ids of the old place mean nothing in the new one, so the path goes back to
            // the top.
            setSpace(place);
            setPath([]);
          }}
        />
      </Field>
      <FolderList label="Destination folder" path={path} onPath={setPath} list={list} />
      {error && <Notice tone="error" text={error} />}
    </HubDialog>
  );
}

/**
 * Gives null where no project has that id, as for personal documents; `folderRights` then grants
 * everything and `isFolderHidden` hides nothing.
 */
function projectOf(projects: readonly Project[], space: string): Project | null {
  return projects.find(({ id }) => id === space) ?? null;
}

/**
 * Lists the folders that can be opened as a destination. Folders being moved are left out, which
 * also keeps the person from walking into their subfolders: a folder can't be put inside itself.
 */
async function foldersOf(
  space: string,
  folder: string | null,
  moved: readonly LibraryItem[],
): Promise<readonly LibraryItem[]> {
  const { projects, profile } = hubStore.get();
  const project = projectOf(projects, space);
  // The access to a folder depends on the chain above it, so the ids of the path are put before
  // the id of each listed folder when asking whether it is hidden.
  const above = folder === null ? [] : (await library().path(folder)).map(({ id }) => id);
  const items = await library().list(space, folder);
  return items.filter(
    ({ id, kind }) =>
      kind === "folder" &&
      !moved.some((item) => item.id === id) &&
      !isFolderHidden(project, profile.email, [...above, id]),
  );
}

/*
 * Draws a library folder with its path, toolbar and table, and takes uploads by button or by drop.
 * The screen holds the typed search, the sorting and the selection; useFolder turns the first two
 * and the props into contents or an error. The rights that come with the contents decide whether
 * adding, moving and deleting are offered. Navigation changes the route, which clears search and
 * selection, and a failing subfolder leads back to the top of the space. Moving, deleting and
 * renaming go on in dialogs that are opened by name.
 */
import "./libraryScreen.css";
import type { Project } from "@app/model/hub/project";
import { shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { copyText } from "@app/state/copyText";
import { navigateHub, openHubDialog, useHubStore } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { SearchField } from "@app/widgets/field/choices";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { Empty, Notice } from "@app/widgets/notices";
import { fileDrop } from "@app/widgets/view-aids/fileDrop";
import { useEffect, useState } from "react";
import { useNewestProjects } from "../../library/shared-spaces/useNewestProjects";
import { addFiles } from "../../library/store/itemFiles";
import { PERSONAL } from "../../library/store/libraryItems";
import { formatJoinCode } from "../../namesAndJoinCodes";
import { can, checkoutOf, hasMember, memberOf } from "../../projects/projectModel";
import { joinProjectByCode } from "../../projects/screen/joinProjectByCode";
import { tellFailure } from "../../tellFailure";
import { PathBar } from "../shared/PathBar";
import { Screen } from "../shared/Screen";
import { OnThisComputer } from "./DrawingsToOpen";
import { openLibraryDialog } from "./dialogs/libraryDialogs";
import { LibraryTable, type Sorting } from "./LibraryTable";
import type { FolderContents } from "./readFolder";
import { useFolder } from "./useFolder";

const SEARCH_PAUSE_MS = 150;

interface LibraryScreenProps {
  /** Null for the person's own documents. */
  readonly project: Project | null;
  /**
   * Null for the top of the space.
   */
  readonly folder: string | null;
}

/** One folder of a space: the person's own documents, or a project. */
export function LibraryScreen({ project, folder }: LibraryScreenProps) {
  const email = useHubStore(({ profile }) => profile.email);
  const route = useHubStore((hub) => hub.route);
  // Without a project, or without a member record for this email, nobody counts as invited.
  const isInvited = project !== null && memberOf(project, email)?.status === "invited";
  const [typed, setTyped] = useState("");
  // Trimmed, so that a space added before or after the text does not start another search.
  const search = useAfterPause(typed.trim());
  const [sorting, setSorting] = useState<Sorting>({ sort: "name", descending: false });
  // Holds item ids and not rows, so the selection survives a new sorting or search. The toolbar
  // matches the ids with the rows on show.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  useNewestProjects(project?.id ?? PERSONAL);
  const { contents, error } = useFolder({ project, folder, search, ...sorting });
  const name = project?.name ?? "My documents";
  const go = (to: string | null) => {
    // The top of the space is expressed by leaving the folder out of the route, not by a null in
    // it.
    const place = to === null ? {} : { folder: to };
    navigateHub(project ? { view: "project", project: project.id, ...place } : { view: "documents", ...place });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: each way to a folder begins anew, also that to the same one
  useEffect(() => {
    // Ids picked in the former folder, and its search text, would otherwise carry over to the next
    // one.
    setSelected(new Set());
    setTyped("");
  }, [route]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new failure leads back to the top
  useEffect(() => {
    // At the top there is nowhere further back to go, so the error stays there as a notice, or
    // gives way to the invitation for someone invited. Below the top a toast carries the message,
    // since the navigation leaves the failed folder.
    if (!error || folder === null) return;
    showToast(error, "error");
    go(null);
  }, [error]);

  const steps = [
    ...(project ? [{ key: "projects", name: "Projects", go: () => navigateHub({ view: "projects" }) }] : []),
    { key: "top", name, go: () => go(null) },
    ...(contents?.path ?? []).map((one) => ({ key: one.id, name: one.name, go: () => go(one.id) })),
  ];
  const add = (files: readonly File[]) => {
    // Contents that have not loaded yet count as no right to add.
    if (!contents?.rights.add) return showToast("You cannot add files here.", "error");
    tellFailure(addTold(files, project?.id ?? PERSONAL, folder));
  };
  return (
    <Screen
      title={<PathBar label="Folder path" steps={steps} isTitle />}
      actions={project && <ProjectActions project={project} email={email} />}
    >
      {!project && folder === null && window.quorvelDesktop && <OnThisComputer />}
      {!project && folder === null && window.quorvelDesktop && <h2>Kept in this app</h2>}
      {isInvited && <JoinNotice project={project} />}
      {!isInvited && error && folder === null && <Notice tone="error" text={error} />}
      {contents && (
        <div className="library" {...(contents.rights.add && fileDrop(add))}>
          <LibraryToolbar
            name={name}
            project={project}
            folder={folder}
            contents={contents}
            selected={selected}
            search={typed}
            onSearch={setTyped}
            onAdd={add}
          />
          {contents.rows.length > 0 ? (
            <div className="body">
              <LibraryTable
                project={project}
                rows={contents.rows}
                selected={selected}
                onSelect={setSelected}
                sorting={search ? null : sorting}
                onSort={setSorting}
              />
            </div>
          ) : (
            <Empty text={emptyText(name, search, contents.rights.add)} />
          )}
        </div>
      )}
    </Screen>
  );
}

/** An empty text counts at once. */
function useAfterPause(text: string): string {
  const [settled, setSettled] = useState(text);
  useEffect(() => {
    // Each change cancels the former timer, so "wall" typed without a pause of 150 ms is searched
    // once, and not also as "w", "wa" and "wal".
    const timer = setTimeout(() => setSettled(text), text === "" ? 0 : SEARCH_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text]);
  // Clearing the field takes effect in this very render. The timer still empties the settled text,
  // since otherwise the next letter typed would bring the old search back until its pause ended.
  return text === "" ? "" : settled;
}

/**
 * Shows at most one toast, and skipped files come first: with three added and one skipped, it
 * names just the skipped one. Nothing added and nothing skipped gives no toast.
 */
async function addTold(files: readonly File[], space: string, folder: string | null): Promise<void> {
  const { added, skipped } = await addFiles(files, space, folder);
  if (skipped.length > 0) showToast(`Only PDF drawings can be added; skipped ${skipped.join(", ")}.`, "error");
  else if (added.length === 1) showToast(`Added ${shortenName(added[0]!.name)}.`);
  else if (added.length > 1) showToast(`Added ${added.length} drawings.`);
}

function emptyText(space: string, search: string, mayAdd: boolean): string {
  // A search without matches is told apart from an empty folder, because the folder may well hold
  // drawings that the search leaves out.
  if (search) return `Nothing in ${space} matches "${search}".`;
  return mayAdd ? "This folder is empty. Upload PDF drawings or drop them here." : "This folder is empty.";
}

interface LibraryToolbarProps {
  readonly name: string;
  readonly project: Project | null;
  readonly folder: string | null;
  readonly contents: FolderContents;
  readonly selected: ReadonlySet<string>;
  /**
   * The text as typed, ahead of the settled search, so that the field follows each keystroke.
   */
  readonly search: string;
  readonly onSearch: (text: string) => void;
  readonly onAdd: (files: readonly File[]) => void;
}

function LibraryToolbar({ name, project, folder, contents, selected, search, onSearch, onAdd }: LibraryToolbarProps) {
  const { rows, rights } = contents;
  // The selection may hold ids that the rows do not show, for example during a search. Starting
  // from the rows keeps the count and the dialogs to what is visible: three selected, with one of
  // them filtered out, gives "2 selected".
  const chosen = rows.filter(({ item }) => selected.has(item.id));
  const items = chosen.map(({ item }) => item);
  // One item without the right to remove blocks moving as well as deleting. For an empty choice
  // this is true, but the two buttons need at least one item to appear.
  const mayRemove = chosen.every((row) => row.rights.remove);
  // A checkout blocks deleting and leaves moving possible. The person's own documents have no
  // project to ask, so they do not count as checked out.
  const isOut = project !== null && items.some(({ id }) => checkoutOf(project, id) !== null);
  return (
    <div className="library-bar">
      <FileButton
        label="Drawings to upload"
        icon="upload"
        accept="application/pdf,.pdf"
        multiple
        disabled={!rights.add}
        onPick={onAdd}
      >
        Upload
      </FileButton>
      <Button
        icon="folderPlus"
        disabled={!rights.add}
        onClick={() => openLibraryDialog("new-folder", { space: project?.id ?? PERSONAL, parentId: folder })}
      >
        New folder
      </Button>
      {items.length > 0 && (
        <>
          <span className="count" role="status">
            {items.length} selected
          </span>
          <Button disabled={!mayRemove} onClick={() => openLibraryDialog("move-items", items)}>
            Move to
          </Button>
          <Button
            kind="danger"
            disabled={!mayRemove || isOut}
            help={isOut ? "Some of it is checked out." : undefined}
            onClick={() => openLibraryDialog("delete-items", items)}
          >
            Delete
          </Button>
        </>
      )}
      <span className="fill" />
      <SearchField
        label="Search by name"
        placeholder={`Search ${shortenName(name, 24)}`}
        value={search}
        onChange={onSearch}
      />
    </div>
  );
}

function ProjectActions({ project, email }: { readonly project: Project; readonly email: string }) {
  // Deleting is tied to the owner's email, while renaming asks for the "fullControl" right.
  // Someone without a member record has no email to compare, so deleting stays disabled.
  const { id, code, members, owner } = project;
  // Counts the entries that hasMember accepts, so the number can be lower than the length of the
  // member list.
  const count = members.filter((member) => hasMember(project, member.email)).length;
  // The same formatted code serves as the menu hint, as the copied text and in the message for a
  // refused copy, where it can still be read off.
  const shownCode = formatJoinCode(code);
  return (
    <>
      <Button icon="people" onClick={() => openHubDialog("members", id)}>
        {`Members (${count})`}
      </Button>
      <MenuButton
        icon="more"
        label="Project actions"
        rows={[
          { id: "code", label: "Copy project code", icon: "copy", hint: shownCode },
          { id: "rename", label: "Rename project", icon: "rename", disabled: !can(project, email, "fullControl") },
          "separator",
          {
            id: "delete",
            label: "Delete project",
            icon: "trash",
            danger: true,
            disabled: memberOf(project, email)?.email !== owner,
          },
        ]}
        onPick={(action) => {
          // The ids of the other rows form the dialog names: "rename" opens "rename-project" and
          // "delete" opens "delete-project". Changing a row id therefore asks for a different
          // dialog.
          if (action === "code") {
            void copyText(shownCode, "Project code copied.", `Copying was refused. The code is ${shownCode}.`);
          } else openHubDialog(`${action}-project`, id);
        }}
      />
    </>
  );
}

/**
 * Joins with the code that the project record already carries, so the invited person need not type
 * it.
 */
function JoinNotice({ project }: { readonly project: Project }) {
  return (
    <Notice
      tone="info"
      text="You are invited to this project. Join it to see its drawings."
      action={{ label: "Join", run: () => tellFailure(joinProjectByCode(project.code)) }}
    />
  );
}

/*
 * Lists the members other than the owner and lets their access to one folder be chosen. The rows
 * are drawn from the project that useProject gives, and a choice goes through change, which
 * applies setFolderAccess to the newest record. No chosen level is held here, and a failed change
 * shows as a notice below the rows.
 */
import "./projects.css";
import { shortenName } from "@app/model/wording";
import { closeHubDialog } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { Choice } from "@app/widgets/field/choices";
import { Empty, Notice } from "@app/widgets/notices";
import { HubDialog } from "../../hub/shared/HubDialog";
import { FOLDER_ACCESS_CHOICES, setFolderAccess } from "../projectModel";
import { useProjectChanges } from "./MembersDialog";
import { useProject } from "./projectDialogs";

interface ProjectFolder {
  readonly projectId: string;
  /**
   * The id is the key into each member's folders map; the name serves the title alone.
   */
  readonly folder: { readonly id: string; readonly name: string };
}

/** What each member may do in one folder. */
export function FolderAccessDialog({ arg: { projectId, folder } }: { readonly arg: ProjectFolder }) {
  const project = useProject(projectId);
  const { error, change } = useProjectChanges(projectId);
  if (!project) return null;
  const others = project.members.filter(({ status }) => status !== "owner");
  const buttons = (
    <>
      <span className="fill" />
      <Button kind="primary" onClick={closeHubDialog}>
        Done
      </Button>
    </>
  );
  // A folder without an entry of its own shows as "inherit", and choosing "inherit" passes null
  // instead of a level. Object.hasOwn keeps inherited object properties from being taken for an
  // entry.
  return (
    <HubDialog title={`Access to ${shortenName(folder.name)}`} footer={buttons}>
      {others.length === 0 && <Empty text="Invite people first; the owner always has full access." />}
      <ul className="member-rows">
        {others.map(({ email, name, folders = {} }) => (
          <li key={email} className="member">
            <span className="who">
              <span className="cut">{name || email}</span>
              <span className="cut quiet">{email}</span>
            </span>
            <Choice
              label={`Access for ${email}`}
              value={Object.hasOwn(folders, folder.id) ? folders[folder.id]! : "inherit"}
              choices={FOLDER_ACCESS_CHOICES}
              onChange={(level) =>
                void change((newest, actor) =>
                  setFolderAccess(newest, actor, email, folder.id, level === "inherit" ? null : level),
                )
              }
            />
          </li>
        ))}
      </ul>
      {error && <Notice tone="error" text={error} />}
    </HubDialog>
  );
}

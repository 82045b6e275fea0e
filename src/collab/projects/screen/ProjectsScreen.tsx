/*
 * Lists the projects that have the current e-mail address as a member, and opens one on request.
 * The list comes from the hub store and is refreshed when the screen appears and when the address
 * or the session server changes. Without projects a blank panel takes the place of the table.
 */
import type { Project } from "@app/model/hub/project";
import { navigateHub, openHubDialog, useHubStore } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { Notice } from "@app/widgets/notices";
import { ListRow, ListTable, type TableColumn } from "@app/widgets/table/ListTable";
import { useEffect } from "react";
import { Blank } from "../../hub/shared/Blank";
import { Screen } from "../../hub/shared/Screen";
import { isShared, refreshSharedProjects } from "../../library/shared-spaces/sharedProjects";
import { formatJoinCode } from "../../namesAndJoinCodes";
import { whenText } from "../../whenText";
import { hasMember, memberOf, ROLES } from "../projectModel";

/** The projects that the person is in. */
export function ProjectsScreen() {
  const { projects, profile, settings } = useHubStore((hub) => hub);
  const { email } = profile;
  // Address and server are taken out as separate values so that the effect below depends on these
  // two alone; a change to another setting doesn't start a refresh. Its void matters too: React
  // would take a returned promise for a cleanup function.
  const { sessionServer } = settings;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another person or server has other projects
  useEffect(() => void refreshSharedProjects(), [email, sessionServer]);
  // Filtered at each render, so a changed address shows in the list without waiting for the
  // refresh.
  const mine = projects.filter((project) => hasMember(project, email));
  // One button for two places: beside "Join" when there are projects, inside the blank panel when
  // there are none. It never appears twice.
  const create = (
    <Button kind="primary" icon="zoomIn" disabled={!email} onClick={() => openHubDialog("new-project")}>
      New project
    </Button>
  );
  return (
    <Screen
      title="Projects"
      actions={
        <>
          <Button icon="people" onClick={() => openHubDialog("join-project")}>
            Join
          </Button>
          {mine.length > 0 && create}
        </>
      }
    >
      {!email && <Notice tone="info" text="Add your e-mail address in Settings to create or join projects." />}
      {mine.length === 0 ? (
        <Blank title="No projects yet" text="A project keeps a job's drawings and the people working on them together.">
          {create}
        </Blank>
      ) : (
        <ProjectTable projects={mine} email={email} />
      )}
    </Screen>
  );
}

/**
 * The order must match the cells of ProjectTable. A row's name goes in through the name property
 * of ListRow, so the four cells written there belong to the columns from "Code" on.
 */
const COLUMNS: readonly TableColumn[] = [
  { text: "Name" },
  { text: "Code" },
  { text: "Members", numeric: true },
  { text: "Your role" },
  { text: "Created" },
];

function ProjectTable({ projects, email }: { readonly projects: readonly Project[]; readonly email: string }) {
  return (
    <ListTable columns={COLUMNS}>
      {projects.map((project) => {
        // The member count leaves out the blocked and keeps the owner and the invited: an owner,
        // two allowed, one invited and one blocked make 4.
        const { id, name, code, members, created } = project;
        return (
          <ListRow
            key={id}
            name={name}
            mark={
              !isShared(id) && (
                <span className="chip" title="Kept in this browser only; others cannot join it">
                  Local
                </span>
              )
            }
            onOpen={() => navigateHub({ view: "project", project: id })}
          >
            <td className="digits">{formatJoinCode(code)}</td>
            <td className="number">{members.filter(({ status }) => status !== "blocked").length}</td>
            <td>{roleText(project, email)}</td>
            <td>{whenText(created)}</td>
          </ListRow>
        );
      })}
    </ListTable>
  );
}

/**
 * The status is looked at before the role, so somebody invited as an editor reads "Invited" and
 * gets the role's label once the status is "allowed". Without a matching member the text is empty.
 */
function roleText(project: Project, email: string): string {
  const member = memberOf(project, email);
  if (member?.status === "owner") return "Owner";
  if (member?.status === "invited") return "Invited";
  return member ? ROLES[member.role].label : "";
}

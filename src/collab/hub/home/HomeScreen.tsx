/*
 * Draws the start page from top to bottom: open drawings, the computer's own files in the desktop
 * window, kept drawings, recent files and accounts. The recent items are read once at the top and
 * handed down, and the last two sections wait for them. Clicks leave through the hub store's
 * navigation and dialogs, or open a drawing from the library. Projects and accounts are read from
 * the hub store in the sections that show them.
 */
import type { Project } from "@app/model/hub/project";
import { navigateHub, openHubDialog, useHubStore } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import { Button } from "@app/widgets/button/Button";
import { Icon } from "@app/widgets/Icon";
import { ListRow, ListTable, type TableColumn } from "@app/widgets/table/ListTable";
import { serviceState } from "../../cloud/serviceCatalogue";
import { type LibraryItem, PERSONAL } from "../../library/store/libraryItems";
import { openFromLibrary } from "../../library/store/openingDrawings";
import { showFailure, tellFailure } from "../../tellFailure";
import { whenText } from "../../whenText";
import { KeptDrawings, OnThisComputer, OpenDrawings } from "../library-screen/DrawingsToOpen";
import { Blank } from "../shared/Blank";
import { MOST_RECENT } from "../shared/homeLists";
import { HubSection, Screen } from "../shared/Screen";
import { sizeText } from "../shared/sizeText";
import { useRecentItems } from "../shared/useRecentItems";
import { AddAccountMenu } from "./AddAccountMenu";

/** Where people take up their work: what they had open, and where their drawings are. */
export function HomeScreen() {
  // Trimmed, so that a name of blanks counts as none and the title is "Home". For "Ann Lee" only
  // the first word is used: "Hello, Ann".
  const name = useHubStore(({ profile }) => profile.name.trim());
  const isDesktop = window.quorvelDesktop !== undefined;
  // Undefined holds back both sections below. An empty list does not, because an empty array is
  // truthy: RecentFiles then decides what to show.
  const recent = useRecentItems(MOST_RECENT, showFailure);
  return (
    <Screen
      title={name ? `Hello, ${name.split(/\s+/)[0]}` : "Home"}
      actions={
        <>
          <Button icon="file" onClick={() => navigateHub({ view: "documents" })}>
            My documents
          </Button>
          {reachesServers() && (
            <Button kind="primary" icon="people" onClick={() => openHubDialog("create-session")}>
              Start session
            </Button>
          )}
        </>
      }
    >
      <OpenDrawings />
      {isDesktop && <OnThisComputer />}
      <KeptDrawings />
      {/* What stands below them waits for them, too, so that nothing is pushed down. */}
      {recent && <RecentFiles files={recent} isDesktop={isDesktop} />}
      {recent !== undefined && reachesServers() && <Accounts />}
    </Screen>
  );
}

/**
 * The order must match the cells of a row in RecentFiles: the name comes from ListRow itself, and
 * the three cells after it are place, time and size.
 */
const RECENT_COLUMNS: readonly TableColumn[] = [
  { text: "Name" },
  { text: "Location" },
  { text: "Opened" },
  { text: "Size", numeric: true },
];

interface RecentFilesProps {
  readonly files: readonly LibraryItem[];
  readonly isDesktop: boolean;
}

function RecentFiles({ files, isDesktop }: RecentFilesProps) {
  const projects = useHubStore((hub) => hub.projects);
  // In the desktop window an empty list leaves the whole section out. In a browser the section
  // stays and points to My documents instead.
  if (isDesktop && files.length === 0) return null;
  return (
    <HubSection title={isDesktop ? "Recent in this app" : "Recent"}>
      {files.length === 0 ? (
        <Blank title="Nothing opened yet" text="Drawings you open from My documents or a project are listed here.">
          <Button onClick={() => navigateHub({ view: "documents" })}>Go to My documents</Button>
        </Blank>
      ) : (
        <ListTable columns={RECENT_COLUMNS}>
          {files.map((item) => {
            const place = placeOf(item, projects);
            return (
              <ListRow key={item.id} name={item.name} icon="file" onOpen={() => tellFailure(openFromLibrary(item))}>
                <td className="place" title={place}>
                  {place}
                </td>
                <td>{whenText(item.opened)}</td>
                <td className="number">{sizeText(item.size)}</td>
              </ListRow>
            );
          })}
        </ListTable>
      )}
    </HubSection>
  );
}

/**
 * Any space other than the personal one is taken for a project id. If no project in the hub store
 * has that id, the item is still listed, with plain "Project" as its place.
 */
function placeOf({ space }: LibraryItem, projects: readonly Project[]): string {
  return space === PERSONAL ? "My documents" : (projects.find(({ id }) => id === space)?.name ?? "Project");
}

/**
 * The row for My documents is fixed and comes first, so the list is never empty. Connected
 * accounts follow in the order of the store. A docusign account gets no Open button, which agrees
 * with AddAccountMenu, where connecting one does not navigate either.
 */
function Accounts() {
  const { accounts, memoryOnly } = useHubStore((hub) => hub);
  return (
    <HubSection title="Accounts" actions={<AddAccountMenu />}>
      <ul className="hub-rows">
        <li>
          <Icon name="file" />
          <span className="cut">My documents</span>
          <span className="quiet">{memoryOnly ? "Kept until this page is closed" : "Kept in this browser"}</span>
          <span className="fill" />
          <Button label="Open My documents" onClick={() => navigateHub({ view: "documents" })}>
            Open
          </Button>
        </li>
        {accounts.map(({ id, label, service }) => (
          <li key={id}>
            <Icon name="cloud" />
            <span className="cut">{label}</span>
            <span className="quiet">{serviceState(service).spec.label}</span>
            <span className="fill" />
            {service !== "docusign" && (
              <Button label={`Open ${label}`} onClick={() => navigateHub({ view: "account", account: id })}>
                Open
              </Button>
            )}
          </li>
        ))}
      </ul>
    </HubSection>
  );
}

/*
 * Frames the home area: it opens the library, draws the navigation and picks the screen for the
 * current route. The hub store holds the route, the profile and whether the library is ready, and
 * nearly every step here either reads it or navigates through it. While the route shows the
 * drawing nothing is rendered, yet the hooks still run, so the library opens and join links are
 * followed all the same. A join link waits for the library and for an e-mail address, and then
 * becomes a prefilled dialog.
 */
import "../shared/hub.css";
import { type HubRoute, showsDrawing } from "@app/model/hub/routes";
import { isTextEntryTarget } from "@app/model/shortcuts/shortcutKeys";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { navigateHub, openHubDialog, useHubStore } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import { Icon } from "@app/widgets/Icon";
import { Empty } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useRef, useState } from "react";
import { refreshSharedProjects } from "../../library/shared-spaces/sharedProjects";
import { openLibrary } from "../../library/store/openLibrary";
import { memberOf } from "../../projects/projectModel";
import { ProjectsScreen } from "../../projects/screen/ProjectsScreen";
import { AccountBrowser } from "../library-screen/AccountBrowser";
import { LibraryScreen } from "../library-screen/LibraryScreen";
import { type HubSectionView, hubSections, sectionOf } from "../sections";
import { AccountsScreen } from "./AccountsScreen";
import { HomeScreen } from "./HomeScreen";
import { SettingsScreen } from "./SettingsScreen";
import { useSessionViews } from "./sessionViews";

const FIRST_SESSION = "Add your name and e-mail address first; then open the link again.";
const FIRST_PROJECT = "Add your name and e-mail address, or sign in, first; then open the link again.";

const NO_SESSIONS = "Live sessions can't be joined in this window. Open the link in a web browser.";

/** The home area around the drawing: what people keep, and whom they work with. */
export function HubRoot() {
  const route = useHubStore((state) => state.route);
  const isReady = useHubStore(({ ready }) => ready);
  const [hasFailed, setHasFailed] = useState(false);
  // Used for the first opening and for "Try again". Clearing the failure first brings the "Opening
  // the library..." text back during another try.
  const open = () => {
    setHasFailed(false);
    openLibrary().catch((error: unknown) => {
      showToast(`The library could not open: ${messageOf(error)}`, "error");
      setHasFailed(true);
    });
  };
  // The empty list runs this once after mounting. It must stand above the early return, as all
  // hooks here must, so that their order is the same in each render.
  useEffect(open, []);
  useJoinLink(route, isReady);
  const isShown = !showsDrawing(route);
  // The function that keepPastesOff returns becomes the cleanup of the effect, so pasting works
  // again as soon as the drawing is shown or the hub is unmounted.
  useEffect(() => (isShown ? keepPastesOff() : undefined), [isShown]);
  if (!isShown) return null;
  return (
    <main className="hub panel" aria-label="Quorvel home">
      <Navigation current={sectionOf(route)} />
      <div className="screen">
        {isReady && <RouteScreen route={route} />}
        {!isReady && !hasFailed && <Empty text="Opening the library..." />}
        {hasFailed && <Empty text="The library is not open." action={{ label: "Try again", run: open }} />}
      </div>
    </main>
  );
}

/** What is pasted beside a field would go onto the drawing, which nobody sees. */
function keepPastesOff(): () => void {
  const keepOff = (event: ClipboardEvent) => {
    if (!isTextEntryTarget(event.target)) event.preventDefault();
  };
  // The capture phase runs this before listeners on the elements inside the document. Removing it
  // needs the same function and the same flag.
  document.addEventListener("paste", keepOff, true);
  return () => document.removeEventListener("paste", keepOff, true);
}

function Navigation({ current }: { readonly current: HubSectionView }) {
  // The way back is offered only while a document is ready.
  const hasDrawing = useAppStore(({ doc }) => doc.phase === "ready");
  const { name, email } = useHubStore(({ profile }) => profile);
  return (
    <nav aria-label="Sections">
      {hubSections().map(({ view, label, icon }) => (
        <button
          key={view}
          type="button"
          className="list-row"
          title={label}
          aria-current={view === current ? "page" : undefined}
          onClick={() => navigateHub({ view })}
        >
          <Icon name={icon} />
          <span>{label}</span>
        </button>
      ))}
      <span className="fill" />
      {hasDrawing && (
        <button
          type="button"
          className="list-row"
          title="Back to the drawing"
          onClick={() => navigateHub({ view: "viewer" })}
        >
          <Icon name="backward" />
          <span>Back to the drawing</span>
        </button>
      )}
      <button type="button" className="list-row who" onClick={() => navigateHub({ view: "settings" })}>
        <Icon name="person" />
        <span>
          <span className="cut">{name || "Add your name"}</span>
          <span className="cut quiet">{email || "and e-mail in Settings"}</span>
        </span>
      </button>
    </nav>
  );
}

/** It may be one that the session server hasn't told of yet. */
function MissingProject() {
  // Starts as true, so that "not available" is not claimed before the refresh has ended. If the
  // refresh brings the project into the hub store, RouteScreen replaces this with the library.
  const [isAsking, setIsAsking] = useState(true);
  useEffect(() => {
    void refreshSharedProjects().then(() => setIsAsking(false));
  }, []);
  return <Empty text={isAsking ? "Loading..." : "That project is not available. Join it with its code."} />;
}

function Sessions() {
  const views = useSessionViews();
  // Null until the session code has been fetched, so nothing is drawn before that.
  return views && <views.SessionsScreen />;
}

function RouteScreen({ route }: { readonly route: HubRoute }) {
  const { projects, profile } = useHubStore((state) => state);
  switch (route.view) {
    case "documents":
      return <LibraryScreen project={null} folder={route.folder ?? null} />;
    case "project": {
      const project = projects.find(({ id }) => id === route.project);
      // A blocked member gets the same text as for a project that does not exist. The key makes
      // another project id start its own refresh.
      if (!project || memberOf(project, profile.email)?.status === "blocked")
        return <MissingProject key={route.project} />;
      // The key gives each project a fresh screen, so state such as a selection cannot pass from
      // one project to the next. A change of folder keeps the screen.
      return <LibraryScreen key={project.id} project={project} folder={route.folder ?? null} />;
    }
    case "projects":
      return <ProjectsScreen />;
    case "sessions":
      return <Sessions />;
    case "accounts":
      return <AccountsScreen />;
    case "account":
      return <AccountBrowser key={route.account} accountId={route.account} folder={route.folder ?? null} />;
    case "settings":
      return <SettingsScreen />;
    // Views without a case of their own end up here.
    default:
      return <HomeScreen />;
  }
}

type JoinRoute = Extract<HubRoute, { readonly view: "join" }>;

/** Whoever comes for the first time says who they are, and then goes on with the link. */
function useJoinLink(route: HubRoute, isReady: boolean): void {
  const email = useHubStore(({ profile }) => profile.email);
  // A link that came before there was an e-mail address. It is a ref, because keeping it must not
  // cause a render.
  const waiting = useRef<JoinRoute | null>(null);
  useEffect(() => {
    // A link in the route outranks one that waits, so the newest link wins.
    const link = route.view === "join" ? route : waiting.current;
    if (!isReady || !link) return;
    if (link.kind === "session" && !reachesServers()) {
      showToast(NO_SESSIONS, "error");
      navigateHub({ view: "viewer" });
      return;
    }
    // Without an address the link is kept and the settings open. That changes the route and runs
    // the effect again, but the kept link is then no longer the route, so the person is asked
    // once. When the address is stored, the link is cleared and offered; without the clearing, the
    // next change of route would offer it again.
    waiting.current = email ? null : link;
    if (email) offerToJoin(link);
    else if (link === route) askWhoJoins(link);
  }, [route, isReady, email]);
}

function askWhoJoins({ kind }: JoinRoute): void {
  showToast(kind === "session" ? FIRST_SESSION : FIRST_PROJECT, "error");
  navigateHub({ view: "settings" });
}

/** Any page can lead here, and those who are joined see who the person is: the link only fills in the code. */
function offerToJoin({ kind, code }: JoinRoute): void {
  const isSession = kind === "session";
  navigateHub({ view: isSession ? "sessions" : "projects" });
  openHubDialog(isSession ? "join-session" : "join-project", code);
}

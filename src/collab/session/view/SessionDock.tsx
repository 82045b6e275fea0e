/*
 * Draws the session's panel: its name and state, a menu of actions, the drawings, the people and
 * the latest activity. The live view feeds all of it, while the client carries out what is
 * clicked. On mounting, the panel closes others that stand in its place, then watches the app
 * store and hides itself when one of them returns. Hiding the panel and leaving the session are
 * separate: the button in the head only hides it, while Leave in the menu and Close in the footer
 * do both.
 */
import "./sessions.css";
import { appStore } from "@app/state/app-store/appStore";
import { isNarrowWindow } from "@app/state/floatingSurfaces";
import { hubStore, openHubDialog, useHubStore } from "@app/state/hubStore";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import type { MenuRow } from "@app/widgets/menu/Menu";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { Section } from "@app/widgets/Panel";
import { useEffect, useState } from "react";
import { formatJoinCode } from "../../namesAndJoinCodes";
import { sessionInvitees } from "../../projects/projectModel";
import { tellFailure } from "../../tellFailure";
import { clockText } from "../../whenText";
import type { LiveSessionClient } from "../client/LiveSessionClient";
import { currentLiveClient, type LiveView, useLiveView } from "../client/liveStore";
import type { ReportFormat } from "../protocol/SessionServerApi";
import { endingText } from "../protocol/sessionTexts";
import type { SessionFacts } from "../shared-markups/sessionFacts";
import { activityText } from "./activityText";
import { DockDrawings } from "./DockDrawings";
import { DockPeople } from "./DockPeople";
import { openSessionDialog } from "./sessionDialogs";
import { copySessionLink, tellDownload } from "./taking";

/** The panel beside the drawing while a session runs. */
export function SessionDock() {
  const view = useLiveView();
  const client = currentLiveClient();
  const [isFinishing, setIsFinishing] = useState(false);
  // Runs once when the panel mounts. The function it returns ends the subscription on unmount, so
  // a closed panel no longer reacts to the app store.
  useEffect(takeDockSide, []);
  if (!view || !client) return null;
  const { snapshot, status, endedReason } = view;
  // The session is over either because it ended for this person or because the snapshot says it
  // finished for everyone. The report is offered in the footer only in the second case.
  const isOver = status === "ended" || snapshot?.info.state === "finished";
  const name = snapshot?.info.name ?? (isOver ? "Session" : "Joining session");
  const close = () => {
    hubStore.set({ sessionPanel: false });
    client.leave(false);
  };
  return (
    <aside className="panel session-dock" aria-label="Session">
      <div className="head">
        <h2 className="cut fill" title={name}>
          {name}
        </h2>
        {!isOver && <DockMenu client={client} view={view} onFinish={() => setIsFinishing(true)} />}
        <BarButton icon="close" label="Close session panel" onClick={() => hubStore.set({ sessionPanel: false })} />
      </div>
      <p className="state quiet" role="status">
        {[snapshot && formatJoinCode(snapshot.info.code), stateText(view, isOver)].filter(Boolean).join(" - ")}
      </p>
      {isFinishing && !isOver && (
        <Question
          text="Finish the session for everyone? Markups stay in the report."
          action="Finish"
          danger
          onAction={() => {
            // The question is put away first, so it doesn't stay up while the session is being
            // finished.
            setIsFinishing(false);
            client.finish();
          }}
          onCancel={() => setIsFinishing(false)}
        />
      )}
      {status === "waiting" && <p className="notice">The owner has been asked to let you in.</p>}
      <div className="body">
        {snapshot && (
          <>
            <DockDrawings client={client} view={view} session={snapshot} isOver={isOver} />
            <DockPeople client={client} view={view} session={snapshot} isOver={isOver} />
            <ActivityList session={snapshot} />
          </>
        )}
      </div>
      {isOver && (
        <footer>
          <p className="fill">
            {endedReason && endedReason !== "finished" ? endingText(endedReason) : "This session has finished."}
          </p>
          {snapshot?.info.state === "finished" && (
            <Button onClick={() => tellFailure(client.downloadReport("html"))}>Report</Button>
          )}
          <Button onClick={close}>Close</Button>
        </footer>
      )}
    </aside>
  );
}

/**
 * Changes that are unshared or waiting for an answer are part of pending, so they are taken off to
 * get what is really on its way. With 5 pending, 1 unshared and 1 asking it reads "sending 3".
 * With 2 pending and both asking, nothing is being sent and it reads "waiting for the owner".
 * Being offline goes before either.
 */
function stateText({ status, snapshot, endedReason, pending, unshared, asking }: LiveView, isOver: boolean): string {
  // An ending for another reason gives no text here, as the footer tells that reason.
  if (isOver) return snapshot?.info.state === "finished" || endedReason === "finished" ? "finished" : "";
  if (status === "offline") return "reconnecting";
  const sending = pending - unshared - asking;
  if (status === "waiting" || (asking > 0 && sending === 0)) return "waiting for the owner";
  return sending > 0 ? `sending ${sending}` : "";
}

type DockAction =
  | "link"
  | "invite"
  | "sender-key"
  | "rename"
  | "restricted"
  | "download"
  | "html"
  | "csv"
  | "attendees"
  | "leave"
  | "finish";

interface DockMenuProps {
  readonly client: LiveSessionClient;
  readonly view: LiveView;
  /**
   * Only brings up the question. The session is finished once that is confirmed.
   */
  readonly onFinish: () => void;
}

function DockMenu({ client, view: { snapshot }, onFinish }: DockMenuProps) {
  const profileEmail = useHubStore(({ profile }) => profile.email);
  const info = snapshot?.info;
  // This has to be set before the rows are built, because ownerRows reads it while they are.
  const invitees = sessionInvitees(info?.owner ?? "", client.me(), profileEmail, snapshot?.attendees ?? []);
  const rows: MenuRow<DockAction>[] = [
    { id: "link", label: "Copy link", icon: "link", disabled: !info },
    ...ownerRows(),
    "separator",
    { id: "download", label: "Download all drawings", icon: "download", disabled: !client.canDo("saveCopy") },
    { id: "html", label: "Report (web page)", icon: "web", disabled: !info },
    { id: "csv", label: "Markups (CSV)", icon: "csv", disabled: !info },
    { id: "attendees", label: "Attendees (CSV)", icon: "csv", disabled: !info },
    "separator",
    { id: "leave", label: "Leave", icon: "close" },
    ...(client.canAdmin()
      ? [{ id: "finish", label: "Finish for everyone", icon: "check", danger: true } as const]
      : []),
  ];
  // Returns a handler, so the download starts on a pick and not while the menu is being drawn.
  const report = (format: ReportFormat) => () => tellFailure(client.downloadReport(format));
  // The mapped type asks for an entry for every DockAction, so a new action doesn't compile until
  // it is handled here.
  const actions: { readonly [action in DockAction]: () => void } = {
    link: () => void copySessionLink(formatJoinCode(info?.code ?? "")),
    invite: () => openSessionDialog("invite-session", null),
    "sender-key": () => openHubDialog("sender-key", { session: client.sessionId, emails: invitees.emails }),
    rename: () => openSessionDialog("rename-session", null),
    restricted: () => client.setRestricted(!info?.restricted),
    download: () => tellFailure(tellDownload("Preparing the drawings...", (tell) => client.downloadAll(tell))),
    html: report("html"),
    csv: report("csv"),
    attendees: report("attendees"),
    leave: () => {
      // The panel is hidden before the client leaves, as in the footer's Close.
      hubStore.set({ sessionPanel: false });
      client.leave();
    },
    finish: onFinish,
  };
  return <MenuButton icon="more" label="Session actions" rows={rows} onPick={(id) => actions[id]()} />;

  function ownerRows(): MenuRow<DockAction>[] {
    if (!client.canAdmin()) return [];
    // The label says what a pick will do, not how things stand: in a restricted session it offers
    // to let anyone with the code in, and the action then sets restricted to false.
    const restriction = info?.restricted ? "Let anyone with the code in" : "Only invited people join straight away";
    const key = {
      id: "sender-key",
      label: "Give a sender key",
      icon: "signature",
      disabled: invitees.emails.length === 0,
    } as const;
    // The sender key is offered only where the invitees allow it, and it is greyed out while there
    // is no address to give one to.
    return [
      { id: "invite", label: "Invite people", icon: "person" },
      ...(invitees.allowed ? [key] : []),
      { id: "rename", label: "Rename", icon: "rename" },
      { id: "restricted", label: restriction, icon: info?.restricted ? "unlock" : "lock" },
    ];
  }
}

const MOST_ACTIVITY = 40;

function ActivityList({ session }: { readonly session: SessionFacts }) {
  // Takes the last 40 entries and puts the newest on top. Both calls make new arrays, so the
  // snapshot's activity keeps its order.
  const latest = session.activity.slice(-MOST_ACTIVITY).toReversed();
  // Entries without a text are dropped after the cut, so fewer than 40 can show even when the
  // session has more.
  const told = latest.flatMap((entry, place) => {
    const text = activityText(entry, session);
    // Two entries can share a time, so the key adds a place counted from the oldest end. With 3
    // entries the places are -3, -2 and -1. A fourth gets -4 and the others keep theirs, until the
    // list reaches its limit. A time that can't be parsed is shown as blank.
    return text ? [{ key: `${entry.at} ${place - latest.length}`, time: new Date(entry.at), text }] : [];
  });
  if (told.length === 0) return null;
  return (
    <Section title="Activity">
      <ul className="activity">
        {told.map(({ key, time, text }) => (
          <li key={key}>
            <time>{Number.isNaN(time.getTime()) ? "" : clockText(time)}</time>
            <span>{text}</span>
          </li>
        ))}
      </ul>
    </Section>
  );
}

/** Whether a panel stands where the session's does, or a narrow window has no room for both. */
function isPlaceTaken(): boolean {
  const { left, right, notesWide } = appStore.get().panels;
  // Notes are held as the right panel even when the settings put them on the left, so they count
  // as a left panel here. Wide notes are still treated as being on the right.
  const areNotesLeft = right === "notes" && !notesWide && viewerStore.get().settings.commentsLeft;
  const isAtLeft = left !== null || areNotesLeft;
  // A right panel always conflicts. One on the left does so only in a narrow window, so in a wide
  // one notes on the left can stay open beside the session.
  return (right !== null && !areNotesLeft) || (isAtLeft && isNarrowWindow());
}

/** The session's panel takes the place of those that stand there, until one of them is opened again. */
function takeDockSide(): () => void {
  // The place is checked again after the right panel closes, so the left one is closed only if it
  // is still in the way. In a wide window with both open, just the right one goes. In a narrow
  // window both do.
  if (isPlaceTaken()) showRightPanel(null);
  if (isPlaceTaken()) showLeftPanel(null);
  // Subscribing comes after the closing above. Otherwise, in a narrow window with both panels
  // open, closing the right one would report the left one as in the way and hide the session's
  // panel at once.
  return appStore.subscribe(() => {
    if (isPlaceTaken()) hubStore.set({ sessionPanel: false });
  });
}

/*
 * Lists the live sessions and offers the ways to start, join, download and delete them.
 * useSessions asks the session server for rows and gives them to the screen, which passes them on
 * to SessionTable and UnsentChanges. A pick in a row's menu goes one of two ways: deletion comes
 * back up to the screen, which asks first, while the others go straight to runAction. Without an
 * e-mail address the server isn't asked at all, because sessionServer throws then.
 */
import { shortenName } from "@app/model/wording";
import { useHubStore } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import type { MenuRow } from "@app/widgets/menu/Menu";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { Empty, Notice } from "@app/widgets/notices";
import { ListRow, ListTable, type TableColumn } from "@app/widgets/table/ListTable";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useState } from "react";
import { Blank } from "../../hub/shared/Blank";
import { Screen } from "../../hub/shared/Screen";
import { normaliseEmail } from "../../namesAndJoinCodes";
import { tellFailure } from "../../tellFailure";
import { whenText } from "../../whenText";
import { type DownloadProgress, downloadSessionZip } from "../download/downloadSessionZip";
import { saveSessionReport } from "../download/reports";
import type { SessionRow } from "../protocol/sessionRecords";
import { joinSession, sessionServer } from "./joinSession";
import { openSessionDialog } from "./sessionDialogs";
import { copySessionLink, tellDownload } from "./taking";
import { UnsentChanges } from "./UnsentChanges";

/** The live sessions of the session server. */
export function SessionsScreen() {
  const { email } = useHubStore(({ profile }) => profile);
  const server = useHubStore(({ settings }) => settings.sessionServer);
  const { rows, error, refresh } = useSessions(email, server);
  // The row waiting for a yes to its deletion. The whole row is kept, not just its id, because the
  // question names it.
  const [leaving, setLeaving] = useState<SessionRow | null>(null);
  const remove = ({ id }: SessionRow) => {
    setLeaving(null);
    // The list is asked for again after a failure too, so it shows what the server really has.
    // `finally` passes the rejection on, which is how tellFailure still hears of it.
    tellFailure(sessionServer().remove(id).finally(refresh));
  };
  const actions = (
    <>
      <Button icon="rotateCw" onClick={refresh}>
        Refresh
      </Button>
      <Button icon="people" disabled={!email} onClick={() => openSessionDialog("join-session", null)}>
        Join
      </Button>
      <Button kind="primary" icon="zoomIn" disabled={!email} onClick={() => openSessionDialog("create-session", null)}>
        Start session
      </Button>
    </>
  );
  return (
    <Screen title="Sessions" actions={actions}>
      {!email && <Notice tone="info" text="Add your e-mail address in Settings to start or join sessions." />}
      {error && <Notice tone="error" text={error} />}
      {email && <UnsentChanges rows={rows} />}
      {leaving && (
        <Question
          text={`Delete ${shortenName(leaving.name)} with its drawings and markups, for everyone?`}
          action="Delete session"
          danger
          onAction={() => remove(leaving)}
          onCancel={() => setLeaving(null)}
        />
      )}
      {!rows && <Empty text="Loading sessions..." />}
      {rows?.length === 0 && !error && (
        <Blank
          title="No sessions"
          text="Start one to mark up the same drawings with others at the same time, or join with a code."
        />
      )}
      {rows && rows.length > 0 && (
        <div className="body">
          <SessionTable rows={rows} email={email} onDelete={setLeaving} />
        </div>
      )}
      <p className="quiet">Session server: {server}</p>
    </Screen>
  );
}

/**
 * Three states are told apart: null rows are loading, an empty array without an error is a real
 * "No sessions", and an empty array with an error shows the error alone.
 */
interface Sessions {
  /** Null while they are being asked for the first time. */
  readonly rows: readonly SessionRow[] | null;
  readonly error: string | null;
}

/**
 * Asks on mount and again whenever the address of the person, the server or the count changes.
 * Rows already shown stay until the new answer arrives, since only an answer or a missing e-mail
 * address replaces them.
 */
function useSessions(email: string, server: string): Sessions & { refresh(): void } {
  const [sessions, setSessions] = useState<Sessions>({ rows: null, error: null });
  // Only its change matters: going from 0 to 1 reruns the effect although e-mail and server are
  // the same.
  const [asked, setAsked] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the server and the count ask again
  useEffect(() => {
    if (!email) {
      // Empty rows instead of null, or the screen would say "Loading sessions..." for a request
      // that is never made.
      setSessions({ rows: [], error: null });
      return;
    }
    // Belongs to this run of the effect alone. After two quick refreshes the first run's flag is
    // false, so its late answer can't overwrite the newer one.
    let isCurrent = true;
    const show = (told: Sessions) => {
      if (isCurrent) setSessions(told);
    };
    // Reads address and person from the hub store itself; `email` and `server` only decide when to
    // ask again. It has to stay below the e-mail check, as it throws without one.
    sessionServer()
      .list()
      .then(
        (rows) => show({ rows, error: null }),
        (error: unknown) => show({ rows: [], error: messageOf(error) }),
      );
    return () => {
      isCurrent = false;
    };
  }, [email, server, asked]);
  return { ...sessions, refresh: () => setAsked((count) => count + 1) };
}

/**
 * The order must match the cells in SessionTable. "Name" comes from the row's `name`, and the six
 * `td` cells fill the others.
 */
const COLUMNS: readonly TableColumn[] = [
  { text: "Name" },
  { text: "Code" },
  { text: "State" },
  { text: "People", numeric: true },
  { text: "Markups", numeric: true },
  { text: "Started" },
  { text: "Actions", isUnseen: true },
];

interface SessionTableProps {
  readonly rows: readonly SessionRow[];
  readonly email: string;
  readonly onDelete: (row: SessionRow) => void;
}

/**
 * Finished sessions can't be opened from the row, but their menu still works for the link, the
 * downloads and the reports. Promises of joinSession are dropped with `void` because it shows its
 * failures itself.
 */
function SessionTable({ rows, email, onDelete }: SessionTableProps) {
  return (
    <ListTable columns={COLUMNS}>
      {rows.map((row) => (
        <ListRow
          key={row.id}
          name={row.name}
          disabled={row.state === "finished"}
          onOpen={() => void joinSession(row.id)}
        >
          <td className="digits">{row.displayCode}</td>
          <td>{stateText(row)}</td>
          <td className="number">{row.attendees}</td>
          <td className="number">{row.markups}</td>
          <td>{whenText(row.created)}</td>
          <td>
            <MenuButton
              icon="more"
              label={`Actions for ${row.name}`}
              small
              rows={menuOf(row, email)}
              onPick={(id) => (id === "delete" ? onDelete(row) : runAction(id, row))}
            />
          </td>
        </ListRow>
      ))}
    </ListTable>
  );
}

/**
 * "finished" wins over any count of people. Otherwise 3 online gives "3 online" and 0 gives
 * "Open".
 */
function stateText({ state, online }: SessionRow): string {
  if (state === "finished") return "Finished";
  return online > 0 ? `${online} online` : "Open";
}

type RowAction = "join" | "link" | "download" | "html" | "csv" | "attendees" | "delete";

/**
 * Only the owner can pick the deletion. The comparison is exact, so the address from the settings
 * is normalised before it is held against `owner`.
 */
function menuOf({ state, owner }: SessionRow, email: string): readonly MenuRow<RowAction>[] {
  return [
    { id: "join", label: "Join", icon: "people", disabled: state === "finished" },
    { id: "link", label: "Copy link", icon: "link" },
    { id: "download", label: "Download all drawings", icon: "download" },
    { id: "html", label: "Report (web page)", icon: "web" },
    { id: "csv", label: "Markups (CSV)", icon: "csv" },
    { id: "attendees", label: "Attendees (CSV)", icon: "csv" },
    "separator",
    { id: "delete", label: "Delete session", icon: "trash", danger: true, disabled: owner !== normaliseEmail(email) },
  ];
}

/**
 * "delete" is excluded by type, as it must pass through the question of the screen first. What the
 * first three branches leave over ("html", "csv", "attendees") goes to saveSessionReport as the
 * kind of report, so a new action needs a branch of its own above that.
 */
function runAction(action: Exclude<RowAction, "delete">, { id, name, displayCode }: SessionRow): void {
  if (action === "join") void joinSession(id);
  else if (action === "link") void copySessionLink(displayCode);
  else if (action === "download") {
    // Handed over as a function, not started here, so that the progress callback can come from
    // tellDownload.
    const download = (tell: (progress: DownloadProgress) => void) =>
      downloadSessionZip(sessionServer(), id, tell, (person) => person);
    tellFailure(tellDownload(`Preparing ${shortenName(name)}...`, download));
  } else tellFailure(saveSessionReport(sessionServer(), id, action, name));
}

/*
 * Draws the button that stands for the running session, with a status dot, a few avatars and the
 * join code. It reads the live view and the hub store, and a click flips the same sessionPanel
 * flag that the session's panel clears when it closes.
 */
import "./sessions.css";
import { hubStore, useHubStore } from "@app/state/hubStore";
import { Avatar, StatusDot } from "@app/widgets/status";
import { formatJoinCode } from "../../namesAndJoinCodes";
import { useLiveView } from "../client/liveStore";

/**
 * Further people online are left out of the chip without a sign that there are more.
 */
const MOST_AVATARS = 4;

/** Tells that a session runs, and who is in it. It shows the panel of the session, or puts it away. */
export function SessionChip() {
  const view = useLiveView();
  const isOpen = useHubStore(({ sessionPanel }) => sessionPanel);
  // Both hooks have to run before this return, as React needs the same hooks on every render.
  if (!view) return null;
  const { status, snapshot } = view;
  const people = snapshot?.attendees.filter((person) => person.status === "allowed" && person.online) ?? [];
  const help = status === "offline" ? "Reconnecting to the session" : "Session panel";
  return (
    <button
      type="button"
      className="chip session-chip"
      title={help}
      aria-pressed={isOpen}
      onClick={() => hubStore.set({ sessionPanel: !isOpen })}
    >
      <StatusDot tone={status === "open" ? "accepted" : "none"} />
      <span className="people">
        {people.slice(0, MOST_AVATARS).map(({ id, name, colour }) => (
          <Avatar key={id} name={name} colour={colour} />
        ))}
      </span>
      <span className="code">
        {snapshot ? formatJoinCode(snapshot.info.code) : status === "ended" ? "Session" : "Joining"}
      </span>
    </button>
  );
}

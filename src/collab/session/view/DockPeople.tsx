/*
 * Shows who is in a session, who waits to be let in and who was invited but hasn't joined. The
 * attendees of the snapshot are split by status, and each row's buttons call the client or open a
 * dialog, so the lists change only when a new snapshot or view arrives through the props. Controls
 * over other people appear only for an admin while the session runs.
 */
import { goTo } from "@app/state/engine-access/engineCommands";
import { useHubStore } from "@app/state/hubStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { Section } from "@app/widgets/Panel";
import { Avatar } from "@app/widgets/status";
import { normaliseEmail } from "../../namesAndJoinCodes";
import { tellFailure } from "../../tellFailure";
import { whenText } from "../../whenText";
import type { Attendee } from "../protocol/sessionRecords";
import type { SessionFacts } from "../shared-markups/sessionFacts";
import type { DockPartProps } from "./DockDrawings";
import { openSessionDialog } from "./sessionDialogs";

export function DockPeople({ client, view, session, isOver }: DockPartProps) {
  // Attendee ids are compared with this address to find the person's own row, so it has to be in
  // the same normalised form as those ids.
  const myEmail = normaliseEmail(useHubStore(({ profile }) => profile.email));
  // The end of a session takes the admin controls away, even from someone the client still counts
  // as an admin.
  const isAdmin = client.canAdmin() && !isOver;
  const { attendees, info } = session;
  // An attendee with a status other than the three picked out here appears in no list. Those
  // waiting are shown to admins alone, in a section shared with the client's claims, so a single
  // claim with nobody waiting is enough to open it.
  const waiting = attendees.filter(({ status }) => status === "waiting");
  const invited = attendees.filter(({ status }) => status === "invited");
  // The filter makes a new array, so the sort doesn't reorder the snapshot's own attendees. People
  // online come first: with a away and b online the difference is 1 - 0 = 1, which puts b ahead.
  // Equals are ordered by name.
  const allowed = attendees
    .filter(({ status }) => status === "allowed")
    .sort((a, b) => Number(b.online) - Number(a.online) || a.name.localeCompare(b.name));
  // Follows someone to their place. The drawing has to be open before the jump, or the page number
  // would be applied to the drawing that is still showing. If both are in the same drawing only
  // the page changes, and without a known page the drawing is just opened.
  const go = async ({ docId, page }: Attendee) => {
    if (docId && docId !== view.docId) await client.openDocument(docId);
    if (page) goTo(page);
  };
  return (
    <>
      {isAdmin && waiting.length + client.claims.length > 0 && (
        <Section title="Waiting">
          <ul>
            {waiting.map(({ id, name }) => (
              <li key={id} className="person">
                <Who name={name} line={id} />
                <Button onClick={onFirstClick(() => client.admit(id, true))}>Let in</Button>
                <Button onClick={onFirstClick(() => client.admit(id, false))}>Deny</Button>
              </li>
            ))}
            {client.claims.map((claim) => (
              <li key={JSON.stringify(claim)} className="claim">
                <p>{client.claimText(claim)}</p>
                <Button onClick={onFirstClick(() => client.answerClaim(claim, true))}>Allow</Button>
                <Button onClick={onFirstClick(() => client.answerClaim(claim, false))}>Deny</Button>
              </li>
            ))}
          </ul>
        </Section>
      )}
      <Section title={`People (${allowed.length})`}>
        <ul>
          {allowed.map((person) => {
            const { id, colour, online, docId } = person;
            const name = client.nameOf(id);
            // One's own row gets "(you)" and none of the buttons. The owner's row can be followed
            // but offers no permissions or removal.
            const isMe = id === myEmail;
            return (
              <li key={id} className="person" data-away={!online || undefined}>
                <Avatar name={person.name} colour={colour} />
                <Who name={isMe ? `${name} (you)` : name} line={placeText(person, session)} />
                {online && docId && !isMe && (
                  <BarButton
                    icon="forward"
                    label={`Go to ${name}`}
                    help="Go"
                    small
                    onClick={() => tellFailure(go(person))}
                  />
                )}
                {isAdmin && !isMe && id !== info.owner && (
                  <>
                    <BarButton
                      icon="settings"
                      label={`Permissions of ${name}`}
                      help="Permissions"
                      small
                      onClick={() => openSessionDialog("attendee-permissions", id)}
                    />
                    <BarButton
                      icon="close"
                      label={`Remove ${name} from session`}
                      help="Remove from session"
                      small
                      onClick={onFirstClick(() => client.remove(id))}
                    />
                  </>
                )}
              </li>
            );
          })}
        </ul>
        {invited.length > 0 && (
          <p className="after-list quiet">Invited, not joined: {invited.map(({ id }) => id).join(", ")}</p>
        )}
      </Section>
    </>
  );
}

function Who({ name, line }: { readonly name: string; readonly line: string }) {
  return (
    <div className="who">
      <span className="cut" title={name}>
        {name}
      </span>
      <span className="cut quiet" title={line}>
        {line}
      </span>
    </div>
  );
}

/**
 * Someone away gets the time they were last seen, or an empty line if that isn't known. Someone
 * online in "Plan.pdf" without a known page reads "Page 1, Plan.pdf", and if their drawing isn't
 * in the session's list they are just "Online".
 */
function placeText({ online, docId, page, lastSeen }: Attendee, { documents }: SessionFacts): string {
  if (!online) return lastSeen ? `Last seen ${whenText(lastSeen)}` : "";
  const drawing = documents.find(({ id }) => id === docId);
  return drawing ? `Page ${page ?? 1}, ${drawing.name}` : "Online";
}

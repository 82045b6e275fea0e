/*
 * Shows changes that are still in this browser's outbox, one notice for each session and person,
 * with buttons to join and send, open in a copy or discard. allUnsent does the counting;
 * UnsentChanges repeats it when the live session or the rows change, and after a discard. The rows
 * of the server only add the session's name and state, so work is listed even when its session
 * isn't among them.
 */
import { countText, shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import { useCallback, useEffect, useState } from "react";
import { showFailure, tellFailure } from "../../tellFailure";
import { useLiveView } from "../client/liveStore";
import { outbox } from "../outbox";
import type { SessionRow } from "../protocol/sessionRecords";
import { discardChanges, openWithChanges, type UnsentWork } from "../unsentChanges";
import { joinSession, sessionServer } from "./joinSession";

interface CountedWork extends UnsentWork {
  readonly count: number;
}

/** Of the person, and of nobody who is known. */
export async function allUnsent(): Promise<readonly CountedWork[]> {
  // Null stands for changes kept without a known person. Without an e-mail address sessionServer
  // throws, which rejects the promise here.
  const persons = [sessionServer().personId, null];
  const left = await Promise.all(persons.map((person) => outbox().left(person)));
  // Promise.all keeps the order, so `index` leads back to the person. Two changes of the person
  // and one of nobody in the same session become two entries, not one of three.
  return left.flatMap((counts, index) =>
    [...counts].map(([session, count]) => ({ session, count, person: persons[index] })),
  );
}

/** What the person did in sessions that no server has taken, with the ways to get it back. */
export function UnsentChanges({ rows }: { readonly rows: readonly SessionRow[] | null }) {
  // Undefined outside a session, which equals no session id, so nothing is filtered out then.
  const here = useLiveView()?.sessionId;
  const [left, setLeft] = useState<readonly CountedWork[]>([]);
  // Must keep its identity: the effect below depends on it, and a new function at each render
  // would count again each time.
  const look = useCallback(() => {
    allUnsent().then(setLeft, () => {}); // a browser without a database keeps nothing
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: sessions may have taken some by now
  useEffect(look, [look, here, rows]);
  // Waits for the first answer, since before it each session would look unknown to the server. It
  // stands below the hooks because they have to run in every render.
  if (!rows) return null;
  // The person's own changes in the session they are in are left out, but those of nobody are
  // shown even there.
  return left
    .filter(({ session, person }) => session !== here || person === null)
    .map((work) => (
      <Unsent
        key={`${work.session} ${work.person}`}
        work={work}
        row={rows.find(({ id }) => id === work.session)}
        onChange={look}
      />
    ));
}

interface UnsentProps {
  readonly work: CountedWork;
  /** Missing when the server doesn't tell of the session. */
  readonly row: SessionRow | undefined;
  readonly onChange: () => void;
}

function Unsent({ work, row, onChange }: UnsentProps) {
  const { session, count, person } = work;
  const [isBusy, setIsBusy] = useState(false);
  const [isAsking, setIsAsking] = useState(false);
  const changes = countText(count, "change") + (person === null ? " made in this browser" : " of yours");
  const open = async () => {
    setIsBusy(true);
    try {
      const handedOver = await openWithChanges(sessionServer(), work);
      // Tested first, so that [null, "markups"] counts as incomplete instead of as saved. An empty
      // result is treated the same way.
      if (handedOver.length === 0 || handedOver.includes(null)) {
        showToast("Not all of your changes could be opened. They are still kept here.", "error");
      } else if (handedOver.includes("markups")) {
        showToast("Your markups were saved as a file. Load it into a copy of the drawing.");
      } else showToast("Your changes are in a copy of your own. Save it to keep them.");
    } catch (error) {
      showFailure(error);
    } finally {
      setIsBusy(false);
    }
  };
  const discard = () => {
    setIsAsking(false);
    // Counts again after a failure as well, so the notice stays if the changes do.
    tellFailure(discardChanges(work).finally(onChange));
  };
  if (isAsking) {
    return (
      <Question
        text={`Discard ${changes}? Nobody else has ${count === 1 ? "it" : "them"}.`}
        action="Discard"
        danger
        onAction={discard}
        onCancel={() => setIsAsking(false)}
      />
    );
  }
  // "Join and send" needs a known person and a session the server lists as open; opening a copy
  // and discarding are offered in every case.
  return (
    <div className="notice warn" role="status">
      <p className="fill">
        {row ? `${shortenName(row.name)}: ${changes} never reached it.` : `${changes} never reached their session.`}
      </p>
      {person !== null && row?.state === "open" && (
        <Button onClick={() => void joinSession(session)}>Join and send</Button>
      )}
      <Button busy={isBusy} onClick={() => void open()}>
        Open in a copy
      </Button>
      <Button disabled={isBusy} onClick={() => setIsAsking(true)}>
        Discard
      </Button>
    </div>
  );
}

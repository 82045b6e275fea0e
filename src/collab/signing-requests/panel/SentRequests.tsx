/*
 * Lists the requests that the sender has out, with the state of each signer, and offers what can
 * still be done with them. The list is fetched from the session server and kept in requestWatch,
 * from which the component reads it back. Actions on a request put the server's answer into the
 * same place, so the list changes without being fetched again. Refresh, or a newly accepted sender
 * key, raises a counter that makes the effect fetch the whole list once more.
 */
import { downloadBlob, drawingBaseName, PDF_TYPE } from "@app/drawings/exporting/downloads";
import { openBytes } from "@app/drawings/opening/openBytes";
import { dateTimeText } from "@app/forms/signatures-panel/signatureTexts";
import { showToast } from "@app/state/app-store/toasts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import { Notice } from "@app/widgets/notices";
import { Section } from "@app/widgets/Panel";
import { Pill } from "@app/widgets/status";
import { useEffect, useState } from "react";
import { isEmailAddress } from "../../namesAndJoinCodes";
import { type AskedSigner, canAskAgain, type SentRequest, signerStatusText } from "../client/requestRecords";
import { requestWatch, useSentRequests } from "../client/requestWatch";
import { keepSenderKey } from "../client/senderKeys";
import { askAgain, cancelRequest, fetchSignedCopy, listRequests } from "../client/signingRequests";
import { reasonOf, useSender } from "./requestForm";

/** What became of the requests that the person has sent. */
export function SentRequests() {
  const { server, email } = useSender();
  const requests = useSentRequests();
  const [error, setError] = useState<string | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  // Only the change of this number matters: it is a dependency of the effect, so raising it
  // fetches the list again.
  const [asked, setAsked] = useState(0);
  // Nothing is asked of the server while the address is still half typed or empty.
  const isKnown = isEmailAddress(email);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the count asks again
  useEffect(() => {
    // The watch has to be stopped here, or it would go on for the address used before.
    if (!isKnown) {
      requestWatch.stop();
      return;
    }
    // Guards against late answers. If the e-mail changes from A to B while A's list is on its way,
    // the cleanup lowers A's flag, so A's list, error and busy state are all dropped and B's run
    // alone decides what is shown.
    let isCurrent = true;
    const sender = { server, email };
    requestWatch.watch(sender);
    setIsBusy(true);
    setError(null);
    listRequests(sender)
      .then((list) => isCurrent && requestWatch.replace(sender, list))
      .catch((problem: unknown) => isCurrent && setError(reasonOf(problem)))
      .finally(() => isCurrent && setIsBusy(false));
    // Only the flag falls here. The watch is left running when the panel closes.
    return () => {
      isCurrent = false;
    };
  }, [server, email, isKnown, asked]);
  const refresh = () => setAsked((count) => count + 1);
  return (
    <Section
      title="Requests sent"
      actions={<BarButton icon="rotateCw" label="Refresh" small disabled={!isKnown || isBusy} onClick={refresh} />}
    >
      {error && <Notice tone="error" text={error} />}
      {requests.length === 0 && !error && (
        <p className="quiet">{isBusy ? "Asking the session server..." : "None yet."}</p>
      )}
      <ul className="requests" aria-label="Requests sent">
        {requests.map((request) => (
          <Sent key={request.id} request={request} />
        ))}
      </ul>
      <SenderKey onKept={refresh} />
    </Section>
  );
}

/**
 * One request with its signers. All its actions share isBusy, so while one of them runs the others
 * on the same request are disabled; other requests stay usable.
 */
function Sent({ request }: { readonly request: SentRequest }) {
  const { id, title, status, signers, hasTestSeal } = request;
  const sender = useSender();
  const [isAsking, setIsAsking] = useState(false);
  const [isBusy, setIsBusy] = useState(false);

  // Wraps every action: busy while it runs, then a toast with the text it returns, or none if the
  // text is empty. A failure ends as an error toast instead of a rejected promise, which is why
  // the callers can drop the promise with void.
  const run = async (work: () => Promise<string>, otherwise?: string) => {
    setIsBusy(true);
    try {
      const done = await work();
      if (done) showToast(done);
    } catch (error) {
      showToast(reasonOf(error, otherwise), "error");
    } finally {
      setIsBusy(false);
    }
  };
  // The signer is named to the server by index, so the index must be the place in the request's
  // own list of signers, not in a sorted or filtered one.
  const again = (index: number, how: "resend" | "remind") =>
    run(async () => {
      // The updated request is in the list before the toast appears. If askAgain fails, neither
      // happens.
      requestWatch.update(sender, await askAgain(sender, id, index, how));
      return `${how === "resend" ? "New link" : "Reminder"} sent to ${signers[index]!.name}`;
    });
  const cancel = () => {
    // The question closes at once, before the server has answered. If cancelling fails, the
    // request keeps its state and the button comes back.
    setIsAsking(false);
    void run(async () => {
      requestWatch.update(sender, await cancelRequest(sender, id));
      return "Request cancelled";
    });
  };
  const save = () =>
    run(async () => {
      // The signed copy is fetched at each click and not kept, by saving and opening alike.
      const copy = await fetchSignedCopy(sender, id);
      downloadBlob(copy, `${drawingBaseName(title)} (signed).pdf`, PDF_TYPE, null);
      // Empty on purpose: the download shows for itself, so run gives no toast.
      return "";
    }, "The file could not be fetched");
  const open = () =>
    run(async () => {
      // Opening is awaited inside run, so a file that cannot be opened is reported in the same way
      // as one that cannot be fetched.
      await openBytes(await fetchSignedCopy(sender, id), title);
      return "";
    }, "The file could not be fetched");
  return (
    <li>
      <div className="row">
        <span className="cut fill name" title={title}>
          {title}
        </span>
        <Pill text={statusText(status)} />
      </div>
      {hasTestSeal && (
        <p className="quiet" title="The server seals with a test certificate until the organisation's seal is set.">
          Test seal: the production seal is not set
        </p>
      )}
      <ul aria-label={`Signers of ${title}`}>
        {signers.map((signer, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the server knows its signers by their places
          <li key={index}>
            <SignerFacts signer={signer} />
            {canAskAgain(request, signer) && (
              <div className="row">
                <Button kind="link" disabled={isBusy} onClick={() => void again(index, "resend")}>
                  New link
                </Button>
                <Button kind="link" disabled={isBusy} onClick={() => void again(index, "remind")}>
                  Remind
                </Button>
              </div>
            )}
          </li>
        ))}
      </ul>
      {isAsking ? (
        <Question
          text={`Cancel the request to sign ${title}? Every link stops working.`}
          action="Cancel request"
          danger
          keep="Keep it"
          onAction={cancel}
          onCancel={() => setIsAsking(false)}
        />
      ) : (
        status === "out" && (
          <Button kind="link" disabled={isBusy} onClick={() => setIsAsking(true)}>
            Cancel request
          </Button>
        )
      )}
      {status === "completed" && (
        <div className="buttons">
          <Button busy={isBusy} onClick={() => void open()}>
            Open signed copy
          </Button>
          <Button disabled={isBusy} onClick={() => void save()}>
            Save signed copy
          </Button>
        </div>
      )}
    </li>
  );
}

/**
 * Serves requests and signers alike, and raises only the first letter: "signed" would become
 * "Signed". An empty text stays empty, as the pattern needs one character.
 */
const statusText = (status: string) => signerStatusText(status).replace(/^./, (letter) => letter.toUpperCase());

function SignerFacts({ signer }: { readonly signer: AskedSigner }) {
  const { name, email, status, role, reminders, signedAt } = signer;
  // Gives NaN for an empty or unreadable date. The signer is then still shown as signed, just
  // without a time.
  const time = Date.parse(signedAt);
  // Each entry is either a text or something falsy, which the filter removes. A signer with the
  // role Checker and one reminder who has not signed gives "Role: Checker · 1 reminder"; with no
  // role and no reminders the line is left out.
  const facts = [
    role && `Role: ${role}`,
    reminders > 0 && `${reminders} ${reminders === 1 ? "reminder" : "reminders"}`,
    status === "signed" && `Signed by ${name}${Number.isNaN(time) ? "" : `, ${dateTimeText(time)}`}`,
  ].filter(Boolean);
  return (
    <>
      <div className="row" title={email}>
        <span className="cut fill">{name}</span>
        <span className="quiet">{statusText(status)}</span>
      </div>
      {facts.length > 0 && <p className="quiet">{facts.join(" · ")}</p>}
    </>
  );
}

/**
 * Lets someone who sent requests from another browser take over their sender key here.
 */
function SenderKey({ onKept }: { readonly onKept: () => void }) {
  const sender = useSender();
  const [key, setKey] = useState("");
  const [error, setError] = useState<string | null>(null);
  const take = () => {
    // A refused key stays in the input, so it can be corrected, and the error takes the place of
    // the hint below.
    if (!keepSenderKey(sender, key.trim())) return setError("That is not a sender key");
    // The typed key is cleared once it is kept, so it does not stay readable on the screen.
    setKey("");
    setError(null);
    // Comes after the key is stored, so that the list is fetched again with the key in place.
    onKept();
  };
  return (
    <div className="sender-key">
      <label>
        <span>Sender key</span>
        <input
          className="input"
          value={key}
          aria-invalid={error ? true : undefined}
          autoComplete="off"
          spellCheck={false}
          onChange={({ target }) => setKey(target.value)}
        />
      </label>
      <Button disabled={key.trim() === ""} onClick={take}>
        Use
      </Button>
      <p className="quiet" role={error ? "alert" : undefined}>
        {error ?? "Sent from another browser? Paste the key the session's owner gave you."}
      </p>
    </div>
  );
}

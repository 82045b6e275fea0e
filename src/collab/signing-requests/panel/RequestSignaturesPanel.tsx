/*
 * Lays out the whole panel for asking people to sign: the sender's e-mail, signers, import,
 * drawings, sending, results and earlier requests. The parts do not pass data to one another but
 * read and write the shared request form, so a change in one shows in the rest. The switch for
 * several drawings decides which rules the Send button applies and which of the two send functions
 * it calls. While the panel is open, a hook also keeps a FieldLayer on the viewer, in step with
 * the form and the open drawing.
 */
import "./requestSignatures.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Button } from "@app/widgets/button/Button";
import { Question } from "@app/widgets/dialog-shell/Question";
import { CheckRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { TypedField } from "@app/widgets/field/TypedField";
import { Notice, Progress } from "@app/widgets/notices";
import { Section } from "@app/widgets/Panel";
import { useEscape } from "@app/widgets/popup/escape";
import { useEffect, useState } from "react";
import { SessionServerSettings } from "../../server-sign-in/SessionServerSettings";
import { useSignIn } from "../../server-sign-in/signIns";
import { MAX_NAME } from "../client/recipients";
import { FieldLayer } from "./FieldLayer";
import { RecipientImport } from "./RecipientImport";
import { MAX_SIGNERS, pageOfField, requestForm, useRequestForm, useSender } from "./requestForm";
import { SentRequests } from "./SentRequests";
import { SeveralDrawings } from "./SeveralDrawings";
import { SignerList } from "./SignerList";
import { sendOpenDrawing, sendSeveral } from "./sending";

/** Asks people to sign the open drawing, or several ones, and tells what became of it. */
export function RequestSignaturesPanel() {
  const { email, server } = useSender();
  // Once signed in, the address comes with the sign-in, and the e-mail field is locked.
  const isSignedIn = useSignIn(server) !== null;
  // A question in the form waits for an answer: the buttons below pass true or false to its answer
  // function.
  const { isBulk, isOneEach, question, error } = useRequestForm((form) => form);
  useFieldsOnSheet();
  return (
    <section className="request-signatures" aria-label="Request signatures">
      <Field label="Your e-mail">
        <TypedField
          label="Your e-mail"
          value={email}
          disabled={isSignedIn}
          title={isSignedIn ? "The address that you are signed in with" : undefined}
          maxLength={MAX_NAME}
          read={(text) => text.trim()}
          onCommit={(typed) => requestForm.set({ email: typed })}
        />
      </Field>
      <SignerList />
      <RecipientImport />
      <div title="Ask the same people to sign several drawings, one request each">
        <CheckRow
          label="Several drawings"
          value={isBulk}
          onChange={(value) => requestForm.set({ isBulk: value, drawnFor: null })}
        />
      </div>
      {isBulk && <SeveralDrawings />}
      {isBulk && (
        <CheckRow
          label="Each person signs a copy of their own (nobody waits for anyone)"
          value={isOneEach}
          onChange={(value) => requestForm.set({ isOneEach: value })}
        />
      )}
      {question && (
        <Question
          key={question.text}
          text={question.text}
          action={question.action}
          onAction={() => question.answer(true)}
          onCancel={() => question.answer(false)}
        />
      )}
      {error && <Notice tone="error" text={error} />}
      <SendButton />
      <SendResults />
      <SentRequests />
      <ServerSection />
    </section>
  );
}

/**
 * Decides whether the request is complete enough to send. While progress is set the button shows
 * as busy, and the bar appears only once the total is above 0.
 */
function SendButton() {
  const { email } = useSender();
  const { isBulk, signers, files, progress } = useRequestForm((form) => form);
  useAppStore(({ doc }) => doc); // another drawing may be in front now
  const drawing = frontDrawing();
  // Spaces alone do not count as a name or an e-mail.
  const areNamed = signers.every((signer) => signer.name.trim() !== "" && signer.email.trim() !== "");
  // A field must have a page on the drawing in front. One drawn on another drawing does not count,
  // so switching drawings can disable the button.
  const havePlaces = signers.every(({ field }) => pageOfField(field, drawing) !== null);
  // The lower bound matters because every is true for an empty list: without it, a request with no
  // signers would look complete.
  const isCounted = signers.length >= 1 && signers.length <= MAX_SIGNERS;
  // With two files listed and all signers named, several drawings can be sent though no field is
  // drawn. With one drawing, the same signers must each have a field first, and there may be no
  // more than MAX_SIGNERS.
  const isReady = email !== "" && areNamed && (isBulk ? files.length > 0 : isCounted && havePlaces);
  return (
    <div className="send">
      {progress && progress.total > 0 && (
        <Progress label="Sending" {...progress} text={`${progress.done} of ${progress.total} sent`} />
      )}
      <Button
        kind="primary"
        icon="send"
        disabled={!isReady}
        help={isBulk || signers.length <= MAX_SIGNERS ? undefined : `Up to ${MAX_SIGNERS} signers`}
        busy={progress !== null}
        onClick={() => void (isBulk ? sendSeveral() : sendOpenDrawing())}
      >
        Send
      </Button>
    </div>
  );
}

/**
 * Stays out of sight until there are results. With three of them, one failed, the last line reads
 * "2 of 3 requests sent".
 */
function SendResults() {
  const results = useRequestForm((form) => form.results);
  if (results.length === 0) return null;
  return (
    <Section title="Bulk results">
      <ul className="results" aria-label="Bulk results">
        {results.map(({ text, isSent }) => (
          <li key={text} data-failed={!isSent || undefined}>
            {text}
          </li>
        ))}
      </ul>
      <p role="status">{`${results.filter(({ isSent }) => isSent).length} of ${results.length} requests sent`}</p>
    </Section>
  );
}

function ServerSection() {
  // Closed at first, and closed again each time the panel is opened, since the state is local.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Section title="Session server" open={isOpen} onToggle={() => setIsOpen(!isOpen)}>
      <SessionServerSettings />
    </Section>
  );
}

/**
 * Puts the field boxes on the sheet for as long as the panel is mounted, and makes sure that
 * drawing mode does not outlive it.
 */
function useFieldsOnSheet(): void {
  const doc = useAppStore((app) => app.doc);
  const isDrawing = useRequestForm(({ drawnFor }) => drawnFor !== null);
  // Escape is claimed only while a box is being drawn, which leaves it to others the rest of the
  // time.
  useEscape(isDrawing, () => requestForm.set({ drawnFor: null }));
  // Runs its cleanup on unmount only. Without it, closing the panel in the middle of drawing would
  // leave drawnFor set, and it would still be set when the panel opens again.
  useEffect(() => () => requestForm.set({ drawnFor: null }), []);
  useEffect(() => {
    const viewer =
      doc.phase === "ready" && callEngine("Showing the fields", (adapter) => adapter.engineHandles()?.viewer);
    // No layer is added until the drawing is ready and a viewer exists. The effect runs again when
    // doc changes.
    if (!viewer) return;
    const layer = new FieldLayer(viewer);
    const remove = viewer.addLayer(layer);
    // The layer reads the form but does not watch it. This redraws the boxes, and the drawing mode
    // of the covers, after every change.
    const unsubscribe = requestForm.subscribe(() => layer.draw());
    return () => {
      // The subscription goes first, so that no form change can redraw a layer that has been taken
      // off the viewer.
      unsubscribe();
      remove();
    };
  }, [doc]);
}

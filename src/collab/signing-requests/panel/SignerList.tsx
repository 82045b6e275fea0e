/*
 * Shows the editable list of signers and, for a single drawing, the control that starts drawing
 * each one's field. Nothing is held locally: inputs write to the shared request form as they are
 * typed in, and the form renders the list again. Draw only sets drawnFor; the field layer on the
 * sheet does the rest and clears it when a box is taken, which brings the button back.
 */
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { MAX_NAME, MAX_ROLE } from "../client/recipients";
import {
  changeSigner,
  emptySigner,
  MAX_SIGNERS,
  pageOfField,
  requestForm,
  type SignerRow,
  useRequestForm,
} from "./requestForm";

/**
 * Rows are keyed by id, so removing one keeps the inputs of the others, though their numbers move
 * up. The limit is tested with >= because an import can bring in more signers than the button
 * would allow.
 */
export function SignerList() {
  const signers = useRequestForm((form) => form.signers);
  return (
    <div className="signers">
      <ol aria-label="Signers">
        {signers.map((signer, index) => (
          <Signer key={signer.id} signer={signer} number={index + 1} />
        ))}
      </ol>
      <Button
        icon="addColour"
        disabled={signers.length >= MAX_SIGNERS}
        help={signers.length >= MAX_SIGNERS ? `Up to ${MAX_SIGNERS} signers` : undefined}
        onClick={() => requestForm.set({ signers: [...signers, emptySigner()] })}
      >
        Add signer
      </Button>
    </div>
  );
}

/**
 * The number is the place in the list, for labels only. Changes and removal go by id, which stays
 * the same when the order shifts.
 */
function Signer({ signer, number }: { readonly signer: SignerRow; readonly number: number }) {
  const { id, name, email, role, file } = signer;
  const isBulk = useRequestForm((form) => form.isBulk);
  // A plain function and not a component: a component made anew in each render would be mounted
  // again at every keystroke, and the input would lose its focus.
  const text = (member: "name" | "email" | "role", label: string, maxLength: number) => (
    <input
      className="input"
      aria-label={`Signer ${number} ${label}`}
      placeholder={label.replace(/^./, (letter) => letter.toUpperCase())}
      value={{ name, email, role }[member]}
      maxLength={maxLength}
      autoComplete="off"
      spellCheck={false}
      onChange={({ target }) => changeSigner(id, { [member]: target.value })}
    />
  );
  return (
    <li>
      <div className="row">
        {text("name", "name", MAX_NAME)}
        <BarButton
          icon="trash"
          label={`Remove signer ${number}`}
          help="Remove"
          onClick={onFirstClick(() =>
            requestForm.set(({ signers }) => ({ signers: signers.filter((one) => one.id !== id) })),
          )}
        />
      </div>
      {text("email", "e-mail", MAX_NAME)}
      {text("role", "role", MAX_ROLE)}
      {file && <p className="quiet">{`Signs ${file} only`}</p>}
      {!isBulk && <SignerField signer={signer} number={number} />}
    </li>
  );
}

/**
 * Has three states: being drawn, not yet placed on the drawing in front, and placed.
 */
function SignerField({ signer, number }: { readonly signer: SignerRow; readonly number: number }) {
  const isDrawn = useRequestForm(({ drawnFor }) => drawnFor?.kind === "signer" && drawnFor.id === signer.id);
  const doc = useAppStore((app) => app.doc);
  // Null when the field has no page in the front drawing. Page 0 is a real page, shown as "Page
  // 1", so the tests below compare with null and not for truth.
  const page = pageOfField(signer.field, frontDrawing());
  // This return has to stay below the hooks, which must run in the same order at each render.
  if (isDrawn) {
    return <p role="status">{`Drag ${signer.name.trim() || `signer ${number}`}'s field on the sheet. Esc to stop.`}</p>;
  }
  const word = page === null ? "Draw field" : "Draw again";
  return (
    <div className="row">
      <Button
        label={`${word}: signer ${number}`}
        help="Draw the field on the sheet"
        disabled={doc.phase !== "ready"}
        onClick={() => requestForm.set({ drawnFor: { kind: "signer", id: signer.id } })}
      >
        {word}
      </Button>
      {page !== null && <span className="quiet">{`Page ${page + 1}`}</span>}
    </div>
  );
}

/*
 * Lists the status sets that are not hidden and lets people add, edit or remove their own. One
 * form serves both new and existing sets, and the state of the list says which set it edits. The
 * form turns its text into a set, has it validated, and saves the whole changed list; the rows
 * then follow from the hub store. Closing by an answer and leaving without one are kept apart,
 * because only the latter saves on the way out.
 */
import {
  removeStatusSet,
  reviewStatusSet,
  type StatusSet,
  saveStatusSet,
  statusSetId,
  validateStatusSet,
} from "@app/model/review-statuses/statusSets";
import { useHubStore } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { saveStatusModels } from "../../library/store/libraryLists";
import { tellFailure } from "../../tellFailure";
import { HubSection } from "../shared/Screen";

/**
 * The empty id marks a set that has not been saved yet; the form gives it a real one when it is
 * stored.
 */
const NEW_SET: StatusSet = { id: "", name: "", values: [] };

/** What markups can be marked as, besides the standard review. */
export function StatusSets() {
  const sets = useHubStore(({ statusModels }) => statusModels);
  // Null while no form is open. The form is keyed by the id, so choosing Edit on another row
  // unmounts the first form, which then stores what was typed into it.
  const [edited, setEdited] = useState<StatusSet | null>(null);
  return (
    <HubSection
      title="Status sets"
      lead="Review is standard and every PDF reader understands it. Add your own sets for other workflows, such as a site check or pricing."
    >
      <ul className="hub-rows">
        {sets
          .filter(({ hidden }) => !hidden)
          .map((set) => (
            <li key={set.id}>
              <span className="two-lines">
                <span className="cut">{set.name}</span>
                <span className="cut quiet" title={set.values.join(", ")}>
                  {set.values.join(", ")}
                </span>
              </span>
              <span className="fill" />
              {set.id === reviewStatusSet.id ? (
                <span className="chip">Standard</span>
              ) : (
                <>
                  <Button label={`Edit ${set.name}`} onClick={() => setEdited(set)}>
                    Edit
                  </Button>
                  <Button
                    label={`Remove ${set.name}`}
                    onClick={onFirstClick(() => tellFailure(saveStatusModels(removeStatusSet(sets, set.id))))}
                  >
                    Remove
                  </Button>
                </>
              )}
            </li>
          ))}
      </ul>
      {edited ? (
        <StatusSetForm key={edited.id} set={edited} sets={sets} onClose={() => setEdited(null)} />
      ) : (
        <div>
          <Button icon="zoomIn" onClick={() => setEdited(NEW_SET)}>
            New status set
          </Button>
        </div>
      )}
    </HubSection>
  );
}

interface StatusSetFormProps {
  readonly set: StatusSet;
  readonly sets: readonly StatusSet[];
  readonly onClose: () => void;
}

/**
 * React calls this with the element on mounting and with null on unmounting. Being defined once
 * outside the component, it is not called again at each render, which would scroll the form while
 * somebody types.
 */
const showWhole = (form: HTMLElement | null) => form?.scrollIntoView({ block: "nearest" });

function StatusSetForm({ set, sets, onClose }: StatusSetFormProps) {
  const [name, setName] = useState(set.name);
  // Statuses are edited as one line and split at commas again, so a single status cannot contain a
  // comma.
  const [values, setValues] = useState(set.values.join(", "));
  const [error, setError] = useState<string | null>(null);
  // A ref, since the cleanup on unmounting must see the new value at once, without a render in
  // between.
  const isAnswered = useRef(false);
  const store = async () => {
    const given = name.trim();
    // "Checked, , Snag," becomes "Checked" and "Snag": blanks are trimmed and empty parts dropped.
    const listed = values
      .split(",")
      .map((value) => value.trim())
      .filter(Boolean);
    // An existing set keeps its id even when it is renamed, so it is replaced and not added a
    // second time.
    const changed = { ...set, id: set.id || statusSetId(given, sets), name: given, values: listed };
    const refusal = validateStatusSet(changed, sets);
    // Thrown, so that a refusal and a failed save take the same path: into the form after Save, or
    // to tellFailure after leaving.
    if (refusal) throw new Error(refusal.reason);
    await saveStatusModels(saveStatusSet(sets, changed));
  };
  // Serves Cancel and a successful save. The mark must be set before onClose unmounts the form, or
  // leaving would store a cancelled text or save a second time.
  const close = () => {
    isAnswered.current = true;
    onClose();
  };
  // After a failure the form stays open with its text and shows the reason.
  const save = () => store().then(close, (failure) => setError(messageOf(failure)));
  // Who goes on without an answer wants what they typed all the same.
  const leave = useEffectEvent(() => {
    const isTyped = name !== set.name || values !== set.values.join(", ");
    if (isTyped && !isAnswered.current) tellFailure(store());
  });
  useEffect(() => () => leave(), []);
  return (
    <Form ref={showWhole} className="settings-form" onSubmit={() => void save()}>
      <Field label="Set name">
        {/* biome-ignore lint/a11y/noAutofocus: the person has just asked for the form */}
        <input className="input" autoFocus value={name} onChange={({ target }) => setName(target.value)} />
      </Field>
      <Field label="Statuses" hint="Checked, Snag, Fixed">
        <input className="input" value={values} onChange={({ target }) => setValues(target.value)} />
      </Field>
      <div className="answers">
        <Button kind="primary" submits>
          Save set
        </Button>
        <Button onClick={close}>Cancel</Button>
        {error && (
          <span className="error" role="alert">
            {error}
          </span>
        )}
      </div>
    </Form>
  );
}

/*
 * Lets the person pick, save, rename and delete named security policies. The row knows nothing of
 * a policy's content: it hands a chosen one to onApply and asks currentPolicy for one to save. The
 * menu follows useSecurityPolicies, while the chosen entry and the typed name are local state that
 * has to be kept in step with it.
 */
import { Button } from "@app/widgets/button/Button";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { useState } from "react";
import {
  deleteSecurityPolicy,
  MAX_POLICY_NAME,
  type PolicyAnswer,
  policyName,
  renameSecurityPolicy,
  type SecurityPolicy,
  saveSecurityPolicy,
  useSecurityPolicies,
} from "./securityPolicies";

interface PolicyRowProps {
  readonly onApply: (policy: SecurityPolicy) => void;
  /** What the dialog has now, under a name. */
  readonly currentPolicy: (name: string) => SecurityPolicy;
  readonly onMessage: (failure: string | null) => void;
}

/** The saved policies: one fills the whole dialog. */
export function PolicyRow({ onApply, currentPolicy, onMessage }: PolicyRowProps) {
  const policies = useSecurityPolicies();
  const [chosen, setChosen] = useState("");
  const [name, setName] = useState("");
  const choose = (value: string) => {
    setChosen(value);
    setName(value);
    // The empty value stands for "No policy" and matches none, so picking it clears the name and
    // leaves the dialog's settings as they are.
    const policy = policies.find((known) => known.name === value);
    if (policy) onApply(policy);
  };
  // Saving and renaming answer with a sentence if they are refused. In that case the typed name
  // and the choice stay, so that the person can correct them.
  const take = (answer: PolicyAnswer) => {
    if (typeof answer === "string") return onMessage(answer);
    // The menu finds its entry by exact name, so the choice must be the cleaned name and not the
    // raw text. Typing "a", several spaces and "b" selects "a b".
    setChosen(policyName(name));
    setName(policyName(name));
    onMessage(null);
  };
  const choices = [
    { value: "", label: "No policy" },
    ...policies.map((policy) => ({ value: policy.name, label: policy.name })),
  ];
  return (
    <div className="policy">
      <Field label="Security policy">
        <Choice label="Security policy" value={chosen} choices={choices} onChange={choose} />
      </Field>
      <Field label="Policy name">
        <input
          className="input"
          value={name}
          maxLength={MAX_POLICY_NAME}
          onChange={({ target }) => setName(target.value)}
        />
      </Field>
      <div className="actions">
        <Button disabled={!name.trim()} onClick={() => take(saveSecurityPolicy(policies, currentPolicy(name)))}>
          Save
        </Button>
        <Button disabled={!chosen || !name.trim()} onClick={() => take(renameSecurityPolicy(policies, chosen, name))}>
          Rename
        </Button>
        <Button
          disabled={!chosen}
          onClick={() => {
            deleteSecurityPolicy(policies, chosen);
            // The deleted name is no longer a valid choice. Clearing it also disables Rename and
            // Delete until another policy is picked.
            setChosen("");
            setName("");
          }}
        >
          Delete
        </Button>
      </div>
    </div>
  );
}

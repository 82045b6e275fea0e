/*
 * Collects how a copy is to be protected and saves it, with passwords or for the holders of
 * certificates. The choices that a policy can carry live in one Protection object; protectionOf
 * and policyOf convert between it and a SecurityPolicy. Passwords are separate state and so never
 * get into a policy. Applying checks that the drawing is ready and the needed answers are given,
 * then calls one of two save functions, which answer with a failure sentence or with nothing. The
 * drawing's current protection decides whether its permissions password is asked for as well.
 */
import "./documentSecurity.css";
import {
  openDrawingIsSigned,
  openProtection,
  saveEncryptedCopy,
  saveProtectedCopy,
} from "@app/commands/document-tools/protectedCopies";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Notice, Progress } from "@app/widgets/notices";
import { base64ToBytes, bytesToBase64 } from "@quorvel/core/bytes";
import { holderName } from "@quorvel/forms/digital/certificates/certificateNames";
import { parseCertificate } from "@quorvel/forms/digital/certificates/parseCertificate";
import { DEFAULT_PERMISSIONS, type FilePermissions } from "@quorvel/pdf/security/password-protection/permissions";
import { useEffect, useState } from "react";
import { PasswordInput } from "../signing-dialogs/PasswordInput";
import { MAX_PASSWORD, PasswordField } from "./PasswordField";
import { PolicyRow } from "./PolicyRow";
import { type ChosenRecipient, RecipientFields } from "./RecipientFields";
import { ALL_RIGHTS, permissionsToRights, rightsToPermissions, type SecurityPolicy } from "./securityPolicies";

/** What the person has chosen. The permissions are those that are ticked: some bring others along. */
interface Protection extends Pick<SecurityPolicy, "method" | "restrict" | "permissions"> {
  /**
   * Holds decoded certificates with their names, unlike SecurityPolicy, which holds them as base64
   * text with the rights in a parallel list.
   */
  readonly recipients: readonly ChosenRecipient[];
}

/**
 * The ticks that show once restricting is turned on. Both modify and assemble are off, because
 * assemble would otherwise still be allowed on its own. Until then they have no effect, as
 * appliedPermissions ignores them.
 */
const AT_FIRST: Protection = {
  method: "password",
  restrict: false,
  permissions: { ...DEFAULT_PERMISSIONS, modify: false, assemble: false },
  recipients: [],
};

/** The permissions that the copy gets. */
function appliedPermissions({ restrict, permissions }: Protection): FilePermissions {
  // Without the restriction the ticks do not count, even if some were changed before it was turned
  // off.
  if (!restrict) return DEFAULT_PERMISSIONS;
  // The widening happens here and not in the state. If annotate is ticked and fillForms is not,
  // the copy allows both, just as the disabled box shows. These pairs must match the wider entries
  // in PERMISSIONS.
  const { modify, annotate, copy, fillForms, accessibility, assemble } = permissions;
  return {
    ...permissions,
    fillForms: fillForms || annotate,
    accessibility: accessibility || copy,
    assemble: assemble || modify,
  };
}

/**
 * Turns a saved policy into the dialog's state. It replaces the whole Protection, so recipients
 * that were chosen before are lost when a policy is applied.
 */
function protectionOf({ method, restrict, permissions, recipients, rights }: SecurityPolicy): Protection {
  // For recipients whose policy has no rights of their own: they get what the policy's permissions
  // amount to, or all rights if it does not restrict.
  const otherwise = restrict ? permissionsToRights(permissions) : ALL_RIGHTS;
  // The index counts the saved recipients, including those that are dropped. If the first of two
  // cannot be read, the second still gets rights[1] and not its neighbour's rights.
  const readable = recipients.flatMap((text, index): ChosenRecipient[] => {
    try {
      const der = base64ToBytes(text);
      return [{ der, name: holderName(parseCertificate(der).subject), rights: rights?.[index] ?? otherwise }];
    } catch {
      // One unreadable certificate is left out, and the rest of the policy still applies.
      return [];
    }
  });
  return { method, restrict, permissions, recipients: readable };
}

/**
 * Saves the permissions as they take effect, not as they were ticked. With modify on and assemble
 * off, the policy has both on, so after applying it, unticking modify leaves assemble ticked.
 */
function policyOf(name: string, protection: Protection): SecurityPolicy {
  const { method, restrict, recipients } = protection;
  const isForCertificates = method === "certificate";
  // Recipients and rights are mapped from the same list, so equal positions belong together. For
  // passwords the recipients are empty, even if some were chosen before the method was switched,
  // and rights is left out.
  return {
    ...{ name, method, restrict, permissions: appliedPermissions(protection) },
    recipients: isForCertificates ? recipients.map(({ der }) => bytesToBase64(der)) : [],
    ...(isForCertificates && recipients.length > 0 && { rights: recipients.map(({ rights }) => rights) }),
  };
}

export interface DialogMessage {
  readonly text: string;
  /**
   * Chooses the look of the notice. RemoveProtectionDialog also reads it to tell whether a copy
   * has been saved.
   */
  readonly isFailure: boolean;
}

/** Saves a copy of the drawing that only some people can open, or that allows them only so much. */
export function ProtectDialog({ onClose }: { readonly onClose: () => void }) {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isPageBusy = usePagePanelStore(({ busy }) => busy !== null);
  // Passed as a function, so it runs once when the dialog mounts. The answer then stays the same
  // for as long as the dialog is open.
  const [open] = useState(openProtection);
  const [isSigned, setIsSigned] = useState(false);
  // The answer comes later, so the dialog starts out as if unsigned and the consent box appears
  // once the promise resolves.
  useEffect(() => void openDrawingIsSigned().then(setIsSigned), []);
  const [protection, setProtection] = useState(AT_FIRST);
  const [openPassword, setOpenPassword] = useState("");
  const [permissionsPassword, setPermissionsPassword] = useState("");
  const [currentPassword, setCurrentPassword] = useState("");
  const [isAllowed, setIsAllowed] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  const [percent, setPercent] = useState<number | null>(null);
  const [isSaved, setIsSaved] = useState(false);
  const [message, setMessage] = useState<DialogMessage | null>(null);
  // Merges into the latest state, so that two changes in quick succession do not undo each other.
  const change = (patch: Partial<Protection>) => setProtection((before) => ({ ...before, ...patch }));
  // Null clears the message. PolicyRow and RecipientFields use that to take away an earlier
  // failure once something has worked.
  const fail = (text: string | null) => setMessage(text === null ? null : { text, isFailure: true });

  const { method, restrict, recipients } = protection;
  const isForCertificates = method === "certificate";
  // Someone who opened a protected drawing without owner access has to give its permissions
  // password before a copy can be made.
  const asksCurrent = open.protected && !open.owner;
  // Goes away after a successful save, but isAllowed keeps its value, so a further copy from the
  // same dialog still has the consent.
  const asksConsent = isSigned && !isSaved;
  // With restrictions the permissions password is the one that is required, and the open password
  // may stay empty: such a copy opens freely but is limited. Without them the open password is
  // required. For certificates, one recipient is enough.
  const hasKeys = isForCertificates ? recipients.length > 0 : (restrict ? permissionsPassword : openPassword) !== "";
  const isAnswered = (!isSigned || isAllowed) && (!asksCurrent || currentPassword !== "");
  const canApply = isReady && !isPageBusy && !isSaving && hasKeys && isAnswered;

  const apply = async () => {
    setIsSaving(true);
    setMessage(null);
    const consent = { allowSigned: isAllowed, currentPassword };
    // The two ways take different settings. Certificates use each recipient's own rights and
    // ignore the restriction and both new passwords. The password way sends an empty permissions
    // password when nothing is restricted, even if one was typed before the box was unticked.
    const failure = isForCertificates
      ? await saveEncryptedCopy(
          recipients.map(({ der, rights }) => ({ der, permissions: rightsToPermissions(rights) })),
          consent,
          setPercent,
        )
      : await saveProtectedCopy(
          {
            openPassword,
            permissionsPassword: restrict ? permissionsPassword : "",
            permissions: appliedPermissions(protection),
          },
          consent,
          setPercent,
        );
    setIsSaving(false);
    setPercent(null);
    // Cleared after a failure too, so a wrong current password has to be typed again before Apply
    // is enabled.
    setCurrentPassword("");
    // Returning here keeps the new passwords, so the person can try again without making them up
    // anew.
    if (failure) return fail(failure);
    // Emptying these also makes hasKeys false for the password method, so Apply is disabled until
    // a new password is typed and the same copy is not saved twice by accident.
    setOpenPassword("");
    setPermissionsPassword("");
    setIsSaved(true);
    setMessage({ text: "Saved a protected copy.", isFailure: false });
  };

  const foot = (
    <>
      <span className="fill" />
      <Button onClick={onClose}>{isSaved ? "Close" : "Cancel"}</Button>
      <Button kind="primary" takesEnter disabled={!canApply} busy={isSaving} onClick={() => void apply()}>
        Apply
      </Button>
    </>
  );
  return (
    <DialogShell title="Protect" onClose={onClose} footer={foot}>
      <div className="document-security">
        {asksCurrent && (
          <PasswordInput
            label="Current permissions password"
            value={currentPassword}
            maxLength={MAX_PASSWORD}
            onChange={setCurrentPassword}
          />
        )}
        <PolicyRow
          onApply={(policy) => setProtection(protectionOf(policy))}
          currentPolicy={(name) => policyOf(name, protection)}
          onMessage={fail}
        />
        <Field label="Encrypt with">
          <Choice
            label="Encrypt with"
            value={method}
            choices={[
              { value: "password", label: "Password" },
              { value: "certificate", label: "Certificates" },
            ]}
            onChange={(chosen) => change({ method: chosen })}
          />
        </Field>
        {isForCertificates ? (
          <RecipientFields
            recipients={recipients}
            onChange={(change) => setProtection((before) => ({ ...before, recipients: change(before.recipients) }))}
            onMessage={fail}
          />
        ) : (
          <>
            <PasswordField label="Open password" value={openPassword} onChange={setOpenPassword} />
            <CheckRow
              label="Restrict printing and changes"
              value={restrict}
              onChange={(isRestricted) => change({ restrict: isRestricted })}
            />
          </>
        )}
        {!isForCertificates && restrict && (
          <>
            <PasswordField label="Permissions password" value={permissionsPassword} onChange={setPermissionsPassword} />
            <PermissionFields
              permissions={protection.permissions}
              onChange={(permissions) => change({ permissions })}
            />
          </>
        )}
        {asksConsent && (
          <CheckRow
            label="This drawing is signed. Go ahead (the signatures will not be valid in the copy)"
            value={isAllowed}
            onChange={setIsAllowed}
          />
        )}
        {percent !== null && <Progress label="Encrypting" done={percent} total={100} text={`${percent} %`} />}
        {message ? (
          <Notice tone={message.isFailure ? "error" : "info"} text={message.text} />
        ) : (
          <p className="quiet">
            {isForCertificates ? "AES-256 for the recipients' certificates. " : "AES-256. "}
            Saves a copy; this drawing is not changed.
          </p>
        )}
      </div>
    </DialogShell>
  );
}

/**
 * Printing has three levels and gets a menu of its own; the others are plain yes or no and can
 * share the list of boxes below.
 */
type Flag = Exclude<keyof FilePermissions, "print">;

/** A wider permission brings the narrower one along, which then can't be taken away. */
const PERMISSIONS: readonly { readonly flag: Flag; readonly label: string; readonly wider?: Flag }[] = [
  { flag: "modify", label: "Change the document" },
  { flag: "assemble", label: "Insert, rotate and delete pages", wider: "modify" },
  { flag: "annotate", label: "Comment and fill forms" },
  { flag: "fillForms", label: "Fill forms", wider: "annotate" },
  { flag: "copy", label: "Copy text and images" },
  { flag: "accessibility", label: "Text for screen readers", wider: "copy" },
];

interface PermissionFieldsProps {
  readonly permissions: FilePermissions;
  readonly onChange: (permissions: FilePermissions) => void;
}

function PermissionFields({ permissions, onChange }: PermissionFieldsProps) {
  return (
    <>
      <Field label="Printing">
        <Choice
          label="Printing"
          value={permissions.print}
          choices={[
            { value: "none", label: "None" },
            { value: "low", label: "Low resolution" },
            { value: "high", label: "High resolution" },
          ]}
          onChange={(print) => onChange({ ...permissions, print })}
        />
      </Field>
      <div>
        {PERMISSIONS.map(({ flag, label, wider }) => {
          // An implied box is shown ticked and disabled, but its own flag is not touched. If copy
          // is ticked while accessibility is off, unticking copy shows accessibility as off again.
          const isImplied = wider !== undefined && permissions[wider];
          return (
            <CheckRow
              key={flag}
              label={label}
              value={isImplied || permissions[flag]}
              disabled={isImplied}
              onChange={(isGiven) => onChange({ ...permissions, [flag]: isGiven })}
            />
          );
        })}
      </div>
    </>
  );
}

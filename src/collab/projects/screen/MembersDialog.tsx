/*
 * Shows the people of one project and lets them be invited, given roles and permissions, blocked
 * or removed. The dialog holds one change function and one error text and hands them down, so a
 * failure in the invite form or in a row appears in the same notice. Controls are enabled from the
 * project as last drawn, while each edit is a rule applied to the newest record through
 * updateProject. Mailing invitations is a separate step that follows a successful change.
 */
import "./projects.css";
import { PROJECT_PERMISSIONS, type Project, type ProjectMember, type ProjectRole } from "@app/model/hub/project";
import { shortenName } from "@app/model/wording";
import { copyText } from "@app/state/copyText";
import { closeHubDialog, hubStore, navigateHub, useHubStore } from "@app/state/hubStore";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import { useState } from "react";
import { HubDialog } from "../../hub/shared/HubDialog";
import { isShared } from "../../library/shared-spaces/sharedProjects";
import { useNewestProjects } from "../../library/shared-spaces/useNewestProjects";
import { updateProject } from "../../library/store/libraryLists";
import { formatJoinCode, normaliseEmail, splitEmailList } from "../../namesAndJoinCodes";
import { tellFailure } from "../../tellFailure";
import {
  blockMember,
  can,
  inviteMembers,
  joinLink,
  leaveProject,
  PERMISSION_LABELS,
  ROLES,
  setMemberPermissions,
  setMemberRole,
  setProjectAccess,
} from "../projectModel";
import { mailAgain, mailInvitations } from "./inviteByMail";
import { useProject } from "./projectDialogs";

/** Applies a rule of the project to the newest record. Gives whether that went well. */
export type ChangeProject = (change: (newest: Project, actor: string) => Project) => Promise<boolean>;

/**
 * Gives a dialog its way to edit a project, together with the message of the last failure.
 * setError is handed out too, so that a form can report bad input in the same place.
 */
export function useProjectChanges(id: string) {
  const [error, setError] = useState<string | null>(null);
  // A failure ends as a message and false, not as a rejected promise. Callers can therefore drop
  // the promise with void, or await it without a try.
  const change: ChangeProject = async (rule) => {
    // Clears the message of an earlier attempt, so that it doesn't stand beside a later success.
    setError(null);
    try {
      // The address is read from the store when the rule runs, not when the dialog was drawn, so
      // the actor is whoever the profile names at that moment.
      await updateProject(id, (newest) => rule(newest, hubStore.get().profile.email));
      return true;
    } catch (failure) {
      setError(messageOf(failure));
      return false;
    }
  };
  return { error, setError, change };
}

/**
 * The as const keeps the four values as literal types, which lets a chosen value be passed on as a
 * role. There is no entry for the owner, whose row shows a chip instead of this choice.
 */
const ROLE_CHOICES = (["admin", "editor", "reviewer", "viewer"] as const).map((value) => {
  return { value, label: ROLES[value].label };
});

export function MembersDialog({ arg: id }: { readonly arg: string }) {
  const project = useProject(id);
  const email = useHubStore(({ profile }) => profile.email);
  const { error, setError, change } = useProjectChanges(id);
  useNewestProjects(id);
  // This return stays below the hooks, because React needs the same hook calls in each render,
  // whether or not the project is found.
  if (!project) return null;
  const buttons = (
    <>
      <span className="fill" />
      <Button kind="primary" onClick={closeHubDialog}>
        Done
      </Button>
    </>
  );
  return (
    <HubDialog title={`Members of ${shortenName(project.name)}`} wide footer={buttons}>
      {error && <Notice tone="error" text={error} />}
      {can(project, email, "invite") && <InviteForm project={project} change={change} onError={setError} />}
      <InvitationBar project={project} />
      <CheckRow
        label="Anyone with the code can join as a viewer"
        value={project.access === "open"}
        disabled={!can(project, email, "managePermissions")}
        onChange={(isOpen) =>
          void change((newest, actor) => setProjectAccess(newest, actor, isOpen ? "open" : "private"))
        }
      />
      <ul className="member-rows">
        {project.members.map((member) => (
          <MemberRow key={member.email} project={project} member={member} email={email} change={change} />
        ))}
      </ul>
    </HubDialog>
  );
}

interface InviteFormProps {
  readonly project: Project;
  readonly change: ChangeProject;
  /**
   * Null takes the message away.
   */
  readonly onError: (message: string | null) => void;
}

function InviteForm({ project, change, onError }: InviteFormProps) {
  const [text, setText] = useState("");
  const [role, setRole] = useState<ProjectRole>("reviewer");
  const [isBusy, setIsBusy] = useState(false);
  // Runs in a fixed order: check the text, change the record, then send the mails. Nobody is
  // mailed about an invitation that failed to be recorded.
  const invite = async () => {
    const { valid, invalid } = splitEmailList(text);
    // One bad entry stops the whole list: with two good addresses and one bad one nobody is
    // invited, and the text stays in the field to be corrected.
    if (invalid.length > 0) return onError(`Not e-mail addresses: ${invalid.join(", ")}`);
    if (valid.length === 0 || isBusy) return;
    setIsBusy(true);
    // Carries the new addresses out of the rule, because change itself answers with just a
    // boolean. The rule assigns the list instead of appending to it, so a repeated run would not
    // leave doubles.
    let added: readonly string[] = [];
    const isDone = await change((newest, actor) => {
      const invited = inviteMembers(newest, actor, valid, role, new Date());
      added = invited.added;
      // When nobody was added the newest record goes back as it came. That still counts as done:
      // the field is emptied and no mail is sent.
      return invited.added.length > 0 ? invited.project : newest;
    });
    // Needs no finally, since change answers false on failure instead of rejecting. It also comes
    // before the mailing, so the button isn't held busy by that.
    setIsBusy(false);
    // After a failure the typed addresses remain, ready for another try.
    if (!isDone) return;
    setText("");
    if (isShared(project.id) && added.length > 0) await mailInvitations(project.id, added);
  };
  return (
    <Form className="invite" onSubmit={() => void invite()}>
      <Field label="Invite by e-mail">
        <input
          className="input"
          value={text}
          placeholder="E-mail addresses, separated by commas"
          spellCheck={false}
          autoComplete="off"
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
      <Choice label="Role for new members" value={role} choices={ROLE_CHOICES} onChange={setRole} />
      <Button submits busy={isBusy} disabled={text.trim() === ""}>
        Invite
      </Button>
    </Form>
  );
}

/**
 * Shows the project code and a link that carries it. For a project that isn't shared the link
 * can't be copied, and a text beside the button says why.
 */
function InvitationBar({ project: { id, code } }: { readonly project: Project }) {
  const shown = formatJoinCode(code);
  const link = joinLink(location.href, "project", shown);
  const isLocal = !isShared(id);
  // The refusal message contains the link itself, so it can still be copied by hand.
  const copy = () => copyText(link, "Invitation link copied.", `Copying was refused. The link is ${link}`);
  return (
    <div className="invitation">
      <span>Project code</span>
      <strong title={isLocal ? "Only this browser can open a local project" : link}>{shown}</strong>
      <Button icon="link" disabled={isLocal} onClick={() => void copy()}>
        Copy link
      </Button>
      {isLocal && <span className="quiet">Only this browser can open a local project</span>}
    </div>
  );
}

interface MemberRowProps {
  readonly project: Project;
  readonly member: ProjectMember;
  /** The person's own address. */
  readonly email: string;
  readonly change: ChangeProject;
}

/**
 * One person's row. The owner gets a chip and no controls; for others the role and the permissions
 * depend on managePermissions, and blocking and removing on manageMembers. The person's own row is
 * the exception: leaving is open to them without manageMembers.
 */
function MemberRow({ project, member, email, change }: MemberRowProps) {
  const [showsPermissions, setShowsPermissions] = useState(false);
  const [isSending, setIsSending] = useState(false);
  const { email: address, name, status, role, permissions } = member;
  // Just the person's own address is normalised here, so the match relies on the member's address
  // being stored in that form already.
  const isMe = address === normaliseEmail(email);
  const mayPermit = can(project, email, "managePermissions");
  const mayManage = can(project, email, "manageMembers");
  // Decides both the label and the effect of the block button: for a blocked member it reads
  // "Unblock" and passes false to blockMember.
  const isBlocked = status === "blocked";
  const who = name || address;
  // Serves both for leaving and for removing somebody else; the address says whose membership
  // ends.
  const leave = async () => {
    const isDone = await change((newest, actor) => leaveProject(newest, actor, address));
    // Somebody who left is taken to the projects list. After removing another person, or after a
    // failure, the dialog stays, and in the latter case shows the error.
    if (isDone && isMe) navigateHub({ view: "projects" });
  };
  const resend = () => {
    setIsSending(true);
    // The finally sits inside the call, so the busy state ends on success and on failure alike. It
    // passes a rejection on, which leaves tellFailure something to report.
    tellFailure(mailAgain(project.id, address).finally(() => setIsSending(false)));
  };
  return (
    <li>
      <div className="member">
        <span className="who">
          <span className="cut" title={who}>
            {who}
          </span>
          <span className="cut quiet" title={address}>
            {address}
            {status === "invited" && " - invited"}
            {isBlocked && " - blocked"}
          </span>
        </span>
        {status === "owner" ? (
          <span className="chip">Owner</span>
        ) : (
          <>
            <Choice
              label={`Role of ${who}`}
              value={role}
              choices={ROLE_CHOICES}
              disabled={!mayPermit}
              onChange={(chosen) => void change((newest, actor) => setMemberRole(newest, actor, address, chosen))}
            />
            {status === "invited" && isShared(project.id) && can(project, email, "invite") && (
              <Button busy={isSending} label={`Resend the invitation to ${who}`} onClick={resend}>
                Resend
              </Button>
            )}
            <Button
              disabled={!mayPermit}
              label={`Permissions of ${who}`}
              onClick={() => setShowsPermissions(!showsPermissions)}
            >
              Permissions
            </Button>
            <Button
              disabled={!mayManage}
              label={`${isBlocked ? "Unblock" : "Block"} ${who}`}
              onClick={onFirstClick(() => change((newest, actor) => blockMember(newest, actor, address, !isBlocked)))}
            >
              {isBlocked ? "Unblock" : "Block"}
            </Button>
            <Button
              kind="danger"
              disabled={!mayManage && !isMe}
              label={isMe ? "Leave the project" : `Remove ${who}`}
              onClick={onFirstClick(leave)}
            >
              {isMe ? "Leave" : "Remove"}
            </Button>
          </>
        )}
      </div>
      {showsPermissions && status !== "owner" && (
        <fieldset className="permissions" disabled={!mayPermit} aria-label={`What ${who} may do`}>
          {PROJECT_PERMISSIONS.map((permission) => (
            <CheckRow
              key={permission}
              label={PERMISSION_LABELS[permission]}
              value={permissions.includes(permission)}
              onChange={(isOn) =>
                void change((newest, actor) => setMemberPermissions(newest, actor, address, permission, isOn))
              }
            />
          ))}
        </fieldset>
      )}
    </li>
  );
}

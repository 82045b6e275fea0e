/*
 * Asks the session server to e-mail invitations to a project and turns its answer into toasts.
 * Both exported functions share one request, whose loosely typed answer is narrowed to a flag and
 * two lists of addresses before anything is shown. They part on failure: `mailInvitations`
 * swallows a failed request, `mailAgain` lets it reject.
 */
import { showToast } from "@app/state/app-store/toasts";
import { projectsApi } from "../../library/shared-spaces/sharedProjects";
import type { ServerAnswer } from "../../server-sign-in/serverRequests";

/** What became of e-mails that the session server was asked to send. */
interface MailedInvitations {
  /** False on a server that can't send e-mails. */
  readonly isSetUp: boolean;
  readonly sent: readonly string[];
  readonly failed: readonly string[];
}

async function mail(projectId: string, emails: readonly string[]): Promise<MailedInvitations> {
  const address = location.href.replace(/#.*$/s, "");
  const answer = await projectsApi().invitations(projectId, address, emails);
  return { isSetUp: answer.mail === true, sent: textsIn(answer, "sent"), failed: textsIn(answer, "failed") };
}

function textsIn(answer: ServerAnswer, member: string): readonly string[] {
  const list = answer[member];
  return Array.isArray(list) ? list.filter((one) => typeof one === "string") : [];
}

/** The invited are in the project whether or not they got an e-mail. */
export async function mailInvitations(projectId: string, emails: readonly string[]): Promise<void> {
  const answer = await mail(projectId, emails).catch(() => null);
  if (!answer?.isSetUp) return;
  const { sent, failed } = answer;
  // With some sent and some failed, only the failures are told, since those need something done.
  if (failed.length > 0) showToast(`Could not e-mail ${failed.join(", ")}. Send the link instead.`, "error");
  else if (sent.length > 0) showToast(`Invitation e-mailed to ${sent.join(", ")}.`);
}

export async function mailAgain(projectId: string, email: string): Promise<void> {
  const { isSetUp, sent } = await mail(projectId, [email]);
  if (!isSetUp) showToast("Mail is not set up on the server. Copy the link instead.", "error");
  else if (sent.length > 0) showToast(`Invitation e-mailed to ${email} again.`);
  else showToast(`Could not e-mail ${email}.`, "error");
}

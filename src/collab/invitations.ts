import { showRemark } from "@app/state/app-store/toasts";
import { hubStore } from "@app/state/hubStore";
import { setSessionServer } from "./hubSettings";
import { ServerUnreachableError } from "./server-sign-in/serverRequests";
import { adoptSiteServer, serverNamedBySite } from "./siteServer";

/**
 * Asks the session server for what an invitation leads to. Invitations are links of the site: a server that the person chose
 * once, and that doesn't answer, gives way to the site's where that one knows the invitation.
 */
export async function askAsInvited<Answer>(ask: (server: string) => Promise<Answer>): Promise<Answer> {
  await adoptSiteServer();
  const { sessionServer: chosen } = hubStore.get().settings;
  try {
    return await ask(chosen);
  } catch (error) {
    const named = error instanceof ServerUnreachableError ? await serverNamedBySite() : null;
    if (named === null || named === chosen) throw error;
    const answer = await ask(named).catch(() => {
      throw error;
    });
    setSessionServer("");
    await adoptSiteServer();
    showRemark(`${chosen} is not answering. From now on you use this site's session server.`);
    return answer;
  }
}

import { showToast } from "@app/state/app-store/toasts";
import { bumpHubVersion, hubStore, navigateHub } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import { chestHooks } from "@app/toolchest/chestHooks";
import { setProfile } from "../hubSettings";
import { adoptSiteServer } from "../siteServer";
import { serverBase } from "./serverRequests";
import { authHeaders, currentSignIn, type SignIn } from "./signIns";
import { fetchAuthConfig, parseSignInReturn, redeemSignIn, type SignInReturn } from "./signingIn";

const LEFT_FOR = "quorvel-hub.signinStarted";

/**
 * Notes that the person leaves this window to sign in at a server with a provider. Nobody else is signed in on coming back:
 * any link could hold a code, and whoever followed it would send their drawings from a stranger's account.
 */
export function noteLeaving(server: string): void {
  try {
    sessionStorage.setItem(LEFT_FOR, serverBase(server));
  } catch {
    // Then the way back tells that nobody was signed in.
  }
}

/** The server that the person left for. It is told once. */
function takeLeftFor(): string | null {
  try {
    const server = sessionStorage.getItem(LEFT_FOR);
    sessionStorage.removeItem(LEFT_FOR);
    return server;
  } catch {
    return null;
  }
}

/** For start-up: finishes a sign-in that left the page, and lends the sign-in to what others keep on the server. */
export function offerSessionServer(): void {
  if (!reachesServers()) return;
  chestHooks.server = () => {
    const { sessionServer } = hubStore.get().settings;
    const isSignedIn = currentSignIn(sessionServer) !== null;
    return isSignedIn ? { address: serverBase(sessionServer), headers: authHeaders(sessionServer) } : null;
  };
  const found = parseSignInReturn(location.hash);
  if (found) void finishSignIn(found);
}

async function finishSignIn(found: SignInReturn): Promise<void> {
  history.replaceState(history.state, "", "#/settings"); // the code works once, and belongs into no list of addresses
  navigateHub({ view: "settings" });
  const leftFor = takeLeftFor();
  if (leftFor !== null) await adoptSiteServer(); // it may be the site's
  const { sessionServer } = hubStore.get().settings;
  if (leftFor !== serverBase(sessionServer)) {
    return showToast("Nobody was signed in, since this window did not ask for it. Sign in from here.", "error");
  }
  if ("error" in found) return showToast(found.error, "error");
  try {
    const config = await fetchAuthConfig(sessionServer);
    welcome(await redeemSignIn(sessionServer, found.code, config?.oidc?.label ?? "Quorvel"));
  } catch (error) {
    showToast((error as Error).message, "error");
  }
}

/** What every sign-in ends with. */
export function welcome({ email, name }: SignIn): void {
  setProfile({ name, email });
  showToast(`Signed in as ${email}.`);
  bumpHubVersion();
}

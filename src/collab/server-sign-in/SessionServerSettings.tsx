import "./sessionServer.css";
import { useHubStore } from "@app/state/hubStore";
import { TypedField } from "@app/widgets/field/TypedField";
import { setSessionServer } from "../hubSettings";
import { SignInPanel } from "./SignInPanel";

/** Which session server is used, and who the person is there. */
export function SessionServerSettings() {
  const server = useHubStore(({ settings }) => settings.sessionServer);
  return (
    <div className="session-server">
      <TypedField label="Session server" value={server} read={readServer} onCommit={setSessionServer} />
      <SignInPanel server={server} />
    </div>
  );
}

/** Null for what is no address of a server. An empty text is the one of the beginning. */
function readServer(text: string): string | null {
  const address = text.trim();
  return address === "" || (URL.canParse(address) && /^https?:$/.test(new URL(address).protocol)) ? address : null;
}

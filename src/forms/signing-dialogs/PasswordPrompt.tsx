import { useCertificatePrompt } from "@app/state/digital-ids/certificatePrompt";
import { usePasswordPrompt } from "@app/state/engine-access/useEngineAccess";
import { DigitalIdDialog } from "./DigitalIdDialog";
import { PasswordDialog } from "./PasswordDialog";

/** Asks for what opens a drawing: a digital ID or a password. Each question begins anew. */
export function PasswordPrompt() {
  const certificate = useCertificatePrompt();
  const password = usePasswordPrompt();
  if (certificate) return <DigitalIdDialog key={`id ${certificate.seq}`} prompt={certificate} />;
  return password && <PasswordDialog key={password.seq} request={password} />;
}

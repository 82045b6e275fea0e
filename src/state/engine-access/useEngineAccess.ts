/*
 * Reads two shared stores for components: what the session allows with the drawing in front, where
 * missing permissions count as allowed, and the open password question.
 */
import { useStore } from "../useStore";
import { type PasswordRequest, passwordPrompt } from "./passwordPrompt";
import { type SessionAction, sessionPermissions } from "./sessionPermissions";

export function useSessionAllows(action: SessionAction): boolean {
  return useStore(sessionPermissions, ({ inFront }) => inFront?.[action] ?? true);
}

export function usePasswordPrompt(): PasswordRequest | null {
  return useStore(passwordPrompt, ({ request }) => request);
}

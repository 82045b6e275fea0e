import { Store } from "../store";

export interface PasswordRequest {
  /** The drawing's name. */
  readonly name: string;
  /** The last answer was wrong. */
  readonly incorrect: boolean;
  /** Grows with each request. */
  readonly seq: number;
}

/** What an open fails with when the drawing stays locked. */
export const needsPasswordText = "It needs a password.";

/** The one question that is open. */
export const passwordPrompt = new Store<{ readonly request: PasswordRequest | null }>({ request: null });

let requests = 0;
let settle: ((password: string | null) => void) | null = null;

/** Asks the person. Null when they gave up, when another drawing asks, or when the signal ends the question. */
export function askForPassword(name: string, incorrect: boolean, signal?: AbortSignal): Promise<string | null> {
  if (signal?.aborted) return Promise.resolve(null);
  answerPassword(null);
  const request: PasswordRequest = { name, incorrect, seq: ++requests };
  const answer = new Promise<string | null>((resolve) => {
    settle = resolve;
  });
  passwordPrompt.set({ request });
  const giveUp = () => {
    if (pendingPassword() === request) answerPassword(null);
  };
  signal?.addEventListener("abort", giveUp);
  return answer.finally(() => signal?.removeEventListener("abort", giveUp));
}

export function answerPassword(password: string | null): void {
  const answer = settle;
  if (!answer) return;
  settle = null;
  passwordPrompt.set({ request: null });
  answer(password);
}

export function pendingPassword(): PasswordRequest | null {
  return passwordPrompt.get().request;
}

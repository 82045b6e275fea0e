import { Store } from "../store";
import { useStore } from "../useStore";

/** An ID that is offered for opening a drawing. `check`: only its password can tell whether it fits. */
export interface OfferedId {
  readonly id: string;
  readonly subject: string;
  readonly check?: true;
}

export interface CertificatePromptOptions {
  readonly stored: readonly OfferedId[];
  /** There are IDs, but the drawing is for none of them. */
  readonly noneMatch: boolean;
  readonly storedNeedsPassword: boolean;
}

/** The question which digital ID opens a drawing. */
export interface CertificatePrompt extends CertificatePromptOptions {
  /** The drawing's. */
  readonly name: string;
  /** What was wrong with the last answer: the ID file or its password, or the drawing isn't for this ID. */
  readonly problem: "id" | "recipient" | null;
  /** Another one for every question. */
  readonly seq: number;
}

/** Null when the person cancelled. */
export type CertificateAnswer =
  | { readonly storedId: string; readonly password: string }
  | { readonly file: Uint8Array; readonly password: string }
  | null;

const state = new Store<{ readonly prompt: CertificatePrompt | null }>({ prompt: null });
let seq = 0;
let resolve: ((answer: CertificateAnswer) => void) | null = null;

/** Asks the person. A question that still waits is taken as cancelled. */
export function askCertificatePrompt(
  name: string,
  problem: CertificatePrompt["problem"],
  options: CertificatePromptOptions,
): Promise<CertificateAnswer> {
  resolve?.(null);
  return new Promise((settle) => {
    resolve = settle;
    seq++;
    state.set({ prompt: { name, problem, seq, ...options } });
  });
}

export function answerCertificatePrompt(answer: CertificateAnswer): void {
  const settle = resolve;
  resolve = null;
  state.set({ prompt: null });
  settle?.(answer);
}

export function currentCertificatePrompt(): CertificatePrompt | null {
  return state.get().prompt;
}

export function useCertificatePrompt(): CertificatePrompt | null {
  return useStore(state, ({ prompt }) => prompt);
}

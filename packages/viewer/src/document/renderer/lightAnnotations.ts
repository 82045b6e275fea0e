import { isMarkupSubtype } from "@quorvel/annotations/pdf/reading/markupSubtypes";
import type { AnnotationData } from "./rendererLibrary";

const ANNOTATION_REQUEST = "GetAnnotations";

/** What the page and the parsing worker send each other, as far as it matters here. */
export interface AnnotationMessage {
  readonly action?: string;
  /** Of the two sides. */
  readonly sourceName?: string;
  readonly targetName?: string;
  readonly callbackId?: number;
  readonly data?: unknown;
}

/**
 * Stands between the page and the renderer in the parsing worker. Markups are read from the file itself, so the page hears
 * only of which kind they are: to take over thousands of them whole would keep it from answering.
 */
export class LightAnnotations {
  readonly #asked = new Set<string>();

  /** Takes note of a message of the page. */
  hear({ action, sourceName, callbackId }: AnnotationMessage): void {
    if (action === ANNOTATION_REQUEST) this.#asked.add(`${sourceName} ${callbackId}`);
  }

  /** The message of the renderer as the page is to get it. */
  lightened<Message extends AnnotationMessage>(message: Message): Message {
    const isAnswer = message?.callbackId !== undefined && message.action === undefined;
    if (!isAnswer || !this.#asked.delete(`${message.targetName} ${message.callbackId}`)) return message;
    return Array.isArray(message.data) ? { ...message, data: message.data.map(lightAnnotation) } : message;
  }
}

function lightAnnotation(annotation: AnnotationData): Pick<AnnotationData, "subtype"> {
  const { subtype } = annotation;
  return isMarkupSubtype(subtype) || subtype === "Popup" ? { subtype } : annotation;
}

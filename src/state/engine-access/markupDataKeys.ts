export { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";

export { sharedReviewFolder } from "@app/state/reviewFolder";
export { workTogether } from "./workTogether";

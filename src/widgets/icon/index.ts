export type { IconName } from "@app/model/tool-registry/icons";
export { Icon } from "./Icon";

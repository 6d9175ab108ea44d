import sheet from "../../styles/studioCards.css?url";
import { styleSheet } from "../../tools/widgets/styleSheet.ts";

await styleSheet(sheet);

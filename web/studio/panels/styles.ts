import boards from "../../styles/boards.css?url";
import cards from "../../styles/cards.css?url";
import charts from "../../styles/charts.css?url";
import diagrams from "../../styles/diagrams.css?url";
import editors from "../../styles/editors.css?url";
import panels from "../../styles/studioPanels.css?url";
import { styleSheet } from "../../tools/widgets/styleSheet.ts";

// The styles that all editors share. A module with a panel imports this one first.

await Promise.all([boards, diagrams, editors, cards, charts, panels].map(styleSheet));

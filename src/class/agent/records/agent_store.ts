import { sendToPage } from '../../../common/common';
import { lazy } from '../../../common/lazy';
import { AgentEventStore } from './event_store';
import { toAgentEventDTO } from './page_records';

/** The records of all that the agent has done. The page hears of each event. */
export const agentStore = lazy(
  () => new AgentEventStore((event) => sendToPage('agent', toAgentEventDTO(event))),
);

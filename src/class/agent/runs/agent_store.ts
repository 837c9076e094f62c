import { sendToPage } from '../../../common/common';
import { lazy } from '../../../common/lazy';
import { toAgentEventDTO } from '../contract/records';
import { AgentEventStore } from '../records/event_store';

/** All that the agent has done. The page hears of each event. */
export const agentStore = lazy(
  () => new AgentEventStore((event) => sendToPage('agent', toAgentEventDTO(event))),
);

import type { AppAccess } from './access-schema.ts';
import type { Agent } from './agents.ts';
import type { AppMeta } from './app-meta.ts';
import type { ComponentNode } from './components/node.ts';
import type { AppData } from './data.ts';
import type { AppOperationSpec } from './operations.ts';
import type { Schedule } from './schedules.ts';
import type { SessionBlock } from './session.ts';

export interface PageNode extends ComponentNode {
  type: 'Page';
  children: ComponentNode[];
}

/** The one document that describes an app. */
export interface AppSpec {
  version: '0.1';
  meta: AppMeta;
  data?: AppData | undefined;
  agents?: Record<string, Agent> | undefined;
  session?: SessionBlock | undefined;
  /** By page key; a `navigate` action names one. */
  pages: Record<string, PageNode>;
  operations?: Record<string, AppOperationSpec> | undefined;
  schedules?: Schedule[] | undefined;
  access?: AppAccess | undefined;
}

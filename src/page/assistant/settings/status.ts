import type { TextKey } from '../../../shared/texts.ts';
import { aiLeavesOffice, aiState } from '../../shell/ai-readiness.ts';

interface AiStatus {
  look: 'off' | 'ok' | 'warn';
  text: TextKey;
}

/** Whether the assistant can be asked, and what is missing. A server may still refuse: only a test can tell. */
export function aiStatus(state = aiState): AiStatus {
  const { mode, builtin, endpoints } = state;
  if (mode === 'off') return { look: 'off', text: 'ai.stOff' };
  if (mode === 'builtin')
    return builtin.gen && builtin.embed
      ? { look: 'ok', text: 'ai.stReadyBuiltin' }
      : { look: 'warn', text: 'ai.stNeedModel' };
  const isCloud = mode === 'cloud';
  if (!(isCloud ? endpoints.cloudUrl : endpoints.localUrl)) return { look: 'warn', text: 'ai.stNeedUrl' };
  const isOutside = aiLeavesOffice(state);
  if (state.isCloudForbidden && isOutside) return { look: 'warn', text: 'ai.err.policy' };
  return { look: 'ok', text: isOutside ? 'ai.stReadyCloud' : 'ai.stReadyLocal' };
}

/** The same for the user, who also sees that the server was off a moment ago. */
export function shownStatus(): AiStatus {
  const status = aiStatus();
  const { mode, failure } = aiState;
  return status.look === 'ok' && mode !== 'builtin' && failure ? { look: 'warn', text: failure } : status;
}

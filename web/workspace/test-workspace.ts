import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { LiveSource } from '../api/source.ts'
import { pageSurroundings, type Surroundings } from '../lib/surroundings.ts'
import { Workspace } from './workspace.ts'

/** Also where there is no page. */
const SURROUNDINGS = { ...pageSurroundings, visible: () => true, onReturn: () => () => {} }

/** The workspace of a signed-in account, which has just the source members that a test needs. */
export function testWorkspace(
  members: Partial<LiveSource> = {},
  writingOptions?: WritingOptions,
  surroundings: Partial<Surroundings> = {},
): Workspace {
  const names = { draftScope: 'account', accountId: 'a', accountName: 'Personal', username: 'ann' }
  const workspace = new Workspace({ mode: 'live', ...names, ...members } as LiveSource, {
    ...SURROUNDINGS,
    ...surroundings,
  })
  workspace.account.set({ writingOptions })
  return workspace
}

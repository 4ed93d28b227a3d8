import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { LiveSource } from '../api/source.ts'
import { type Environment, pageEnvironment } from '../lib/environment.ts'
import { Workspace } from './workspace.ts'

/** Works without a browser. */
const ENVIRONMENT = {
  ...pageEnvironment,
  isVisible: () => true,
  onReturn: () => () => {},
  isSuspended: () => false,
  onSuspend: () => () => {},
}

/** Creates the workspace of a signed-in account with only the source members that a test needs. */
export function testWorkspace(
  members: Partial<LiveSource> = {},
  writingOptions?: WritingOptions,
  environment: Partial<Environment> = {},
): Workspace {
  const names = { draftScope: 'account', accountId: 'a', accountName: 'Personal', username: 'ann' }
  const workspace = new Workspace({ mode: 'live', ...names, ...members } as LiveSource, {
    ...ENVIRONMENT,
    ...environment,
  })
  workspace.account.set({ writingOptions })
  return workspace
}

import type { DraftScope } from '../../api/draft-scope.ts'
import { workspaceScope } from '../../workspace/account.ts'
import { useSource, useWritingOptions } from '../../workspace/use-workspace.ts'

/**
 * Returns the scope of the account that messages are written in. If nothing can be written in a shared mailbox, replies
 * to its messages are written in the user's own account.
 */
export function useWritingScope(): DraftScope {
  const source = useSource()
  const options = useWritingOptions()
  const ownAccount = source.mode === 'live' && options?.draftsEnabled === false ? source.ownAccount : undefined
  return ownAccount?.draftScope ?? workspaceScope(source)
}

import type { MailController } from './store/record.ts'

/** Under which account image permissions and reading choices are kept: the one asked for, else the one that is shown. */
export function imageScopeOf(
  { workspaceScope, username, accountName }: Pick<MailController, 'workspaceScope' | 'username' | 'accountName'>,
  scope?: string,
): string {
  return scope || workspaceScope || `${username}:${accountName}`
}

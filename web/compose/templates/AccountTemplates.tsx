/*
 * Opens the templates dialog for the account in the current workspace scope, and renders nothing
 * while that account has no templates source.
 */
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { accountSource, workspaceScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'

const TemplatesDialog = lazyComponent(
  () => import('./TemplatesDialog.tsx').then((module) => module.TemplatesDialog),
  'Opening templates...',
)

/** The templates of the account that the settings are open for. */
export function AccountTemplates({ onClose }: { onClose(): void }) {
  const source = useSource()
  const scope = workspaceScope(source)
  const templates = accountSource(source, scope)?.templates
  // The key gives another account a new dialog, without state from the previous one.
  return templates && <TemplatesDialog key={scope} source={templates} onClose={onClose} />
}

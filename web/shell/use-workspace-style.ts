import { useLayoutEffect, useState } from 'react'
import { readStored, store } from '../lib/browser-storage.ts'
import { addressParameter } from '../lib/page-address.ts'
import { isWorkspaceStyle, type WorkspaceStyle } from '../ui/workspace-styles.ts'

const KEY = 'tavro:workspace-style'
const PARAMETER = 'workspace'

/** The look of the page. The address can name one, which is then the user's choice. */
export function useWorkspaceStyle(): [WorkspaceStyle, (style: WorkspaceStyle) => void] {
  const [style, setStyle] = useState(firstStyle)

  useLayoutEffect(() => {
    if (style === 'classic') return
    document.body.dataset.concept = style
    document.body.classList.add('connected-workbench')
    nameInAddress(style)
    store(KEY, style)
    return () => {
      delete document.body.dataset.concept
      document.body.classList.remove('connected-workbench')
    }
  }, [style])

  return [style, setStyle]
}

function firstStyle(): WorkspaceStyle {
  const style = addressParameter(PARAMETER) ?? readStored(KEY)
  return isWorkspaceStyle(style) ? style : 'lucent'
}

function nameInAddress(style: WorkspaceStyle): void {
  const address = new URL(location.href)
  if (!address.searchParams.has(PARAMETER)) return
  address.searchParams.set(PARAMETER, style)
  history.replaceState(history.state, '', address)
}

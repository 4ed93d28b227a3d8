import { useLayoutEffect, useState } from 'react'
import { readStored, writeStored } from '../lib/browser-storage.ts'
import { urlParameter } from '../lib/page-url.ts'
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
    writeStored(KEY, style)
    return () => {
      delete document.body.dataset.concept
      document.body.classList.remove('connected-workbench')
    }
  }, [style])

  return [style, setStyle]
}

function firstStyle(): WorkspaceStyle {
  const style = urlParameter(PARAMETER) ?? readStored(KEY)
  return isWorkspaceStyle(style) ? style : 'lucent'
}

function nameInAddress(style: WorkspaceStyle): void {
  const address = new URL(location.href)
  if (!address.searchParams.has(PARAMETER)) return
  address.searchParams.set(PARAMETER, style)
  history.replaceState(history.state, '', address)
}

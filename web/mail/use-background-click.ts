import type { MouseEvent } from 'react'
import { useSection } from '../workspace/use-workspace.ts'
import { useMail } from './use-mail.ts'

/**
 * Returns a click handler that closes the open message when the user clicks on empty background. `classNames` are
 * those of the elements that count as background.
 */
export function useBackgroundClick(classNames: string[]): (event: MouseEvent) => void {
  const inMail = useSection() === 'mail'
  const deselect = useMail((mail) => mail.deselect)
  return ({ target }) => {
    if (inMail && target instanceof Element && classNames.some((name) => target.classList.contains(name))) deselect()
  }
}

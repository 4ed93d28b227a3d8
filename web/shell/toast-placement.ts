const NARROWEST = 220
const WIDEST = 340
const EDGE = 16

interface ToastPlacement {
  dock: 'strip' | ''
  maxWidth: number
  /** The box that the toast stands on or in. */
  reference?: DOMRect
  bottom(height: number): number
}

/** Finds the part of the screen that the message belongs to: the list's footer, the app switcher, the reader. */
export function toastPlacement(anchoredToNavigation: boolean): ToastPlacement {
  const navigation = anchoredToNavigation ? visible('.appnav') : undefined
  const footer = navigation ? undefined : visible('.list-footer')
  const strip = footer && !footer.classList.contains('has-bulk-actions') ? footer : undefined
  const anchor = navigation ?? footer ?? visible('.reader-footer')
  const pane = visible('.reader-pane') ?? visible('.inbox-pane')
  const reference = (anchor ?? pane)?.getBoundingClientRect()
  const { innerWidth, innerHeight } = window
  const wanted = reference && (strip || navigation) ? Math.max(NARROWEST, reference.width - EDGE) : WIDEST

  return {
    dock: strip ? 'strip' : '',
    maxWidth: Math.min(wanted, innerWidth - 2 * EDGE),
    reference,
    bottom(height) {
      if (!reference) return 20
      if (strip) return Math.max(0, innerHeight - reference.bottom + (reference.height - height) / 2)
      return anchor ? innerHeight - reference.top + 10 : innerHeight - reference.bottom + 20
    },
  }
}

/** Where the middle of the toast goes, so that it keeps its distance from both edges of the window. */
export function toastCentre(width: number, reference?: DOMRect): number {
  const middle = reference ? reference.left + reference.width / 2 : window.innerWidth / 2
  const nearest = EDGE + width / 2
  return Math.max(nearest, Math.min(middle, window.innerWidth - nearest))
}

function visible(selector: string): Element | undefined {
  return [...document.querySelectorAll(selector)].find((element) => {
    const box = element.getBoundingClientRect()
    if (!box.width || !box.height || box.right <= 0 || box.left >= window.innerWidth) return false
    return getComputedStyle(element).visibility !== 'hidden'
  })
}

const MIN_WIDTH = 220
const MAX_WIDTH = 340
const MARGIN = 16

interface ToastPlacement {
  dock: 'strip' | ''
  maxWidth: number
  /** The bounds of the element that the toast is placed on or in. */
  reference?: DOMRect
  bottom(height: number): number
}

/** Finds the element that the message belongs to: the list footer, the app switcher or the reader. */
export function toastPlacement(isAnchoredToNavigation: boolean): ToastPlacement {
  const navigation = isAnchoredToNavigation ? findVisible('.appnav') : undefined
  const footer = navigation ? undefined : findVisible('.list-footer')
  // At high zoom levels, the page has to be scrolled to its footer.
  const isBelowWindow = footer !== undefined && footer.getBoundingClientRect().bottom > window.innerHeight + 1
  const strip = footer && !isBelowWindow && !footer.classList.contains('has-bulk-actions') ? footer : undefined
  const anchor = navigation ?? footer ?? findVisible('.reader-footer')
  const pane = findVisible('.reader-pane') ?? findVisible('.inbox-pane')
  const reference = (anchor ?? pane)?.getBoundingClientRect()
  const { innerWidth, innerHeight } = window
  const preferredWidth = reference && (strip || navigation) ? Math.max(MIN_WIDTH, reference.width - MARGIN) : MAX_WIDTH

  return {
    dock: strip ? 'strip' : '',
    maxWidth: Math.min(preferredWidth, innerWidth - 2 * MARGIN),
    reference,
    bottom(height) {
      if (!reference) return 20
      if (strip) return Math.max(0, innerHeight - reference.bottom + (reference.height - height) / 2)
      const aboveAnchor = anchor ? innerHeight - reference.top + 10 : innerHeight - reference.bottom + 20
      return Math.max(MARGIN, aboveAnchor, aboveBars(reference))
    },
  }
}

/** Returns the x position of the toast's center, keeping a margin to both edges of the window. */
export function toastCenter(width: number, reference?: DOMRect): number {
  const center = reference ? reference.left + reference.width / 2 : window.innerWidth / 2
  const minCenter = MARGIN + width / 2
  return Math.max(minCenter, Math.min(center, window.innerWidth - minCenter))
}

/** Returns how far from the bottom the message is above all bars there, such as "Sending in 5 s". */
function aboveBars({ left, right }: DOMRect): number {
  const bars = [...document.querySelectorAll('.floating-bar')].map((bar) => bar.getBoundingClientRect())
  const covering = bars.filter((bar) => bar.left < right && bar.right > left)
  return Math.max(0, ...covering.map(({ top }) => window.innerHeight - top + 10))
}

function findVisible(selector: string): Element | undefined {
  return [...document.querySelectorAll(selector)].find((element) => {
    const box = element.getBoundingClientRect()
    if (!box.width || !box.height || box.right <= 0 || box.left >= window.innerWidth) return false
    return getComputedStyle(element).visibility !== 'hidden'
  })
}

/*
 * Checks in a real browser how high the toast sits above the reader footer and a floating bar.
 */
import { expect, test } from 'vitest'
import { toastPlacement } from './toast-placement.ts'

test('"Undo" stays above a message that is being sent, unless that is beside it', () => {
  const place = 'position: fixed; bottom: 0; height: 60px'
  document.body.innerHTML = `
    <div class="reader-footer" style="${place}; left: 0; width: 200px"></div>
    <div class="floating-bar" style="${place}; bottom: 70px; left: 100px; width: 200px"></div>`
  // The bar spans 100 to 300 and overlaps the footer's 0 to 200, so its top counts: 70 + 60 + 10 =
  // 140. Moved to 200, it merely touches the footer, leaving 60 + 10 = 70.
  expect(toastPlacement(false).bottom(38)).toBe(140)
  document.querySelector<HTMLElement>('.floating-bar')!.style.left = '200px'
  expect(toastPlacement(false).bottom(38)).toBe(70)
})

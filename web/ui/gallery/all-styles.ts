// The gallery renders the markup of many components without importing them, so their style sheets have to be loaded
// here.
import.meta.glob(['../../**/*.css', '!../../styles/**', '!../../dist/**'], { eager: true })

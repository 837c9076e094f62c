import { type Component, defineAsyncComponent, defineComponent, h, onMounted } from 'vue';
import { whenReady } from '../../focus/awaited';
import { afterFirstScreen } from '../after_first_screen';

/** A dialog whose code is loaded after the first screen is drawn, or when `showModel` first asks for it. */
export function lazyDialog<Dialog extends Component>(load: () => Promise<{ default: Dialog }>): Dialog {
  const dialog: Component = defineAsyncComponent(() => whenReady(load()));
  return defineComponent({
    inheritAttrs: false,
    props: { showModel: Boolean },
    setup(props, { attrs, slots }) {
      onMounted(() => afterFirstScreen(() => void load()));
      let isWanted = false;
      return () => {
        isWanted ||= props.showModel;
        return isWanted ? h(dialog, { ...attrs, ...props }, slots) : null;
      };
    },
  }) as Component as Dialog;
}

import type { ComponentProps } from 'react';
import { useWheelBlur } from './useWheelBlur';

export function WheelBlurSelect(props: ComponentProps<'select'>) {
  const ref = useWheelBlur<HTMLSelectElement>();
  return <select className="controls-select" ref={ref} {...props} />;
}

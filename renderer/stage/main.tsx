// The page that renders the program starts here.
import { createRoot } from 'react-dom/client';
import type { StagePageApi } from '#shared';
import { AppCrashBoundary } from '../visualizer/recovery/AppCrashBoundary';
import { OutputStageApp } from './OutputStageApp';

const root = document.getElementById('root');
if (!root) throw new Error('Tessel output-stage root element #root is missing.');

createRoot(root).render(
  <AppCrashBoundary surfaceName="Tessel Output">
    <OutputStageApp address={location.href} api={desktopApi as unknown as StagePageApi} />
  </AppCrashBoundary>,
);

import './no-generated-code.ts';
import './styles.css';
import { createRoot } from 'react-dom/client';
import { Launchpad } from './launchpad.tsx';

createRoot(document.getElementById('root') as HTMLElement).render(<Launchpad />);

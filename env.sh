tc () 
{ 
    xdotool mousemove $1 $2 click --repeat 3 --delay 60 1;
    sleep .25
}
